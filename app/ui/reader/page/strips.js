// The strips of a web comic, several in one chapter, would be too narrow to read if each had to fit on one page. They
// are as wide as their column and go on over the next pages: copies show the other parts, and each begins a little
// before the last one ended, so that all of it stands whole somewhere.
const strips = {
  is: (picture) => {
    const {w, h} = piece.sizeOf(picture);
    return picture.localName === "img" && pages.along === "width" && w > piece.sign && h > 3 * w;
  },
  cut: () => {  // was there any?
    const {column} = pages.margins(), all = [...document.querySelectorAll("body img")].filter(strips.is);
    // Made to fit, it is as deep as there is room.
    const counts = all.map((strip) => Math.ceil(column / strip.width / 0.9));
    all.forEach((strip, i) => {
      for (let part = counts[i] - 1; part >= 0; --part) {
        const shown = part > 0 ? strip.cloneNode() : strip;
        if (part > 0) shown.removeAttribute("id"), strip.after(shown), passes.onTakeBack(() => shown.remove());
        else passes.onTakeBack(() => shown.removeAttribute("qvl-strip"));
        shown.setAttribute("qvl-strip", "");
        shown.style.setProperty("--qvl-part", `${100 * part / (counts[i] - 1)}%`);
      }
    });
    return all.length > 0;
  },
};
