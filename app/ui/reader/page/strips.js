// The strips of a web comic, several in one chapter, would be too narrow to read if each had to fit on one page. They
// are as wide as their column and go on over the next pages: copies show the other parts, and each begins a little
// before the last one ended, so that all of it stands whole somewhere.
const strips = (() => {
  // As the tower that a chapter tells of. It is seen as a whole.
  const isAmongWords = (picture) => {
    const {FILTER_ACCEPT, FILTER_SKIP, SHOW_ELEMENT, SHOW_TEXT} = NodeFilter;
    const things = document.createTreeWalker(body, SHOW_ELEMENT | SHOW_TEXT, (node) =>
        (node instanceof Text ? node.data.trim() : node.matches(drawn)) ? FILTER_ACCEPT : FILTER_SKIP);
    return ["previousNode", "nextNode"].every((way) => {
      things.currentNode = picture;
      return things[way]() instanceof Text;
    });
  };
  const is = (picture) => {
    const {w, h} = piece.sizeOf(picture), isNarrow = w < 4 * piece.sign;
    return picture.localName === "img" && pages.along === "width" && w > piece.sign && h > 3 * w &&
        !(isNarrow && isAmongWords(picture));
  };

  return {
    is,
    cut: () => {  // was there any?
      const {column} = pages.margins(), cuts = [];
      for (const strip of [...document.querySelectorAll("body img")].filter(is)) {
        const {w, h} = piece.sizeOf(strip), room = parseFloat(getComputedStyle(strip).maxBlockSize);
        const count = Math.ceil(column * h / w / room / 0.9);
        if (count > 1) cuts.push([strip, count]);
      }
      for (const [strip, count] of cuts) {
        for (let part = count - 1; part >= 0; --part) {
          const shown = part > 0 ? strip.cloneNode() : strip;
          if (part > 0) shown.removeAttribute("id"), strip.after(shown), passes.onTakeBack(() => shown.remove());
          else passes.onTakeBack(() => shown.removeAttribute("qvl-strip"));
          shown.setAttribute("qvl-strip", "");
          shown.style.setProperty("--qvl-part", `${100 * part / (count - 1)}%`);
        }
      }
      return cuts.length > 0;
    },
  };
})();
