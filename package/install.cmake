# What `cmake --install` puts in place, and the Debian packages that `cpack` makes of it.
install(TARGETS quarrendel quarrendel-pdf quarrendel-widgets DESTINATION bin COMPONENT program)
install(FILES app/shell/quarrendel.desktop DESTINATION share/applications COMPONENT program
        RENAME app.quarrendel.Quarrendel.desktop)  # as the windows call themselves: the desktop finds their icon by it
install(FILES app/widgets/quarrendel-widgets.desktop DESTINATION share/applications COMPONENT program)
install(FILES package/quarrendel.svg DESTINATION share/icons/hicolor/scalable/apps COMPONENT program)
# For the windows: by itself Qt reads no SVG.
install(FILES package/quarrendel.png DESTINATION share/icons/hicolor/64x64/apps COMPONENT program)
install(FILES app/shell/70-quarrendel.rules DESTINATION lib/udev/rules.d COMPONENT program)
install(FILES package/copyright DESTINATION share/doc/quarrendel COMPONENT program)
# Without a package nothing else tells the desktop what the program opens.
install(CODE [[
  find_program(update update-desktop-database)
  if(update AND "$ENV{DESTDIR}" STREQUAL "")
    execute_process(COMMAND ${update} ${CMAKE_INSTALL_PREFIX}/share/applications)
  endif()
]] COMPONENT program)
# A choice: the widgets at every login.
file(READ app/widgets/quarrendel-widgets.desktop entry)
string(REPLACE "Exec=quarrendel-widgets" "Exec=quarrendel-widgets --at-login" entry "${entry}")
file(CONFIGURE OUTPUT login/quarrendel-widgets.desktop CONTENT "${entry}" @ONLY)
install(FILES ${CMAKE_BINARY_DIR}/login/quarrendel-widgets.desktop DESTINATION /etc/xdg/autostart COMPONENT login EXCLUDE_FROM_ALL)

set(CPACK_GENERATOR DEB)
set(CPACK_PACKAGE_CONTACT "The developers of Quarrendel")
set(CPACK_SET_DESTDIR ON)  # for what goes to /etc
set(CPACK_INSTALL_PREFIX /usr)
set(CPACK_STRIP_FILES ON)
set(CPACK_COMPONENTS_ALL program login)
set(CPACK_COMPONENTS_GROUPING IGNORE)
set(CPACK_DEB_COMPONENT_INSTALL ON)
set(CPACK_DEBIAN_FILE_NAME DEB-DEFAULT)
set(CPACK_DEBIAN_PROGRAM_PACKAGE_NAME quarrendel)
set(CPACK_COMPONENT_PROGRAM_DESCRIPTION "Keep, read and share your books")
set(CPACK_DEBIAN_PROGRAM_PACKAGE_SECTION text)
set(CPACK_DEBIAN_PROGRAM_PACKAGE_SHLIBDEPS ON)
# Without desktop-file-utils, which KDE lacks, Firefox finds no program for the link that ends a sign-in. Qt only
# recommends what it needs to open a window on Wayland, and to ask for files as GNOME and KDE do; Poppler, what tells the
# letters of many Chinese and Japanese PDFs.
set(CPACK_DEBIAN_PROGRAM_PACKAGE_DEPENDS
    "ca-certificates, desktop-file-utils, fonts-inter, fonts-noto-core, hicolor-icon-theme, poppler-data, qt6-gtk-platformtheme, qt6-wayland, qt6-xdgdesktopportal-platformtheme, xdg-utils")
set(CPACK_DEBIAN_PROGRAM_PACKAGE_RECOMMENDS
    "fonts-noto-cjk, fonts-noto-color-emoji, fonts-noto-extra, gnome-keyring | kwallet6 | libkf5wallet-bin, udisks2")
set(CPACK_DEBIAN_LOGIN_PACKAGE_NAME quarrendel-widgets-at-login)
set(CPACK_COMPONENT_LOGIN_DESCRIPTION "Show the widgets of Quarrendel at every login")
set(CPACK_DEBIAN_LOGIN_PACKAGE_SECTION text)
set(CPACK_DEBIAN_LOGIN_PACKAGE_ARCHITECTURE all)
set(CPACK_DEBIAN_LOGIN_PACKAGE_DEPENDS quarrendel)
include(CPack)
