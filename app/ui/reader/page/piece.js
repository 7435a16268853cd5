// Chapters that are one piece: those of a fixed layout, drawings, and pictures alone. They are fitted into the window;
// an enlarged one has parts, which follow each other as the pages of a text do, row by row.
const piece = (() => {
  let found;  // its selector, its own size, and its paper; null: the chapter is text
  let parts;

  const sizeOf = (picture) => {
    if (picture.localName === "img") return {w: picture.naturalWidth, h: picture.naturalHeight};
    if (!(picture instanceof SVGElement)) return {w: 0, h: 0};  // without its namespace, it is text
    const box = picture.viewBox.baseVal;
    const length = ({baseVal}) => baseVal.unitType === baseVal.SVG_LENGTHTYPE_PERCENTAGE ? 0 : baseVal.value;
    return box?.width ? {w: box.width, h: box.height} : {w: length(picture.width), h: length(picture.height)};
  };
  const paperOf = (...elements) => {
    const own = elements.find(hasGround);
    return own ? getComputedStyle(own).background.replace("rgba(0, 0, 0, 0)", "#fff") : "#fff";
  };

  const sign = 150;  // pixels; what is smaller belongs to words, and grows with them
  const boxesOf = (picture) => {  // its own, and those around it
    const looks = [];
    for (let box = picture; box !== body; box = box.parentElement) looks.push(getComputedStyle(box));
    return looks;
  };
  const isMeantSmall = (picture) => {  // as a publisher's mark
    const looks = boxesOf(picture), sizes = looks.flatMap(({width, maxWidth}) => [width, maxWidth]);
    return [...sizes, looks[0].height, looks[0].maxHeight].some(
        (size) => parseFloat(size) < (size.endsWith("%") ? 50 : sign));
  };

  const look = () => {
    const usual = {w: 768, h: 1024};  // for who names no size
    const sized = (size) => size.w > 0 && size.h > 0 ? size : null;
    if (root instanceof SVGSVGElement) return {selector: ":root", ...sized(sizeOf(root)) ?? usual, paper: paperOf(root)};
    if (!body) return null;
    const viewport = document.querySelector("meta[name=viewport]")?.content ?? "";
    const named = (name) => Number(new RegExp(`\\b${name}\\s*=\\s*([\\d.]+)`).exec(viewport)?.[1]);
    const size = chapter.fixed && sized({w: named("width"), h: named("height")});
    if (size) return {selector: "body", ...size, paper: paperOf(body, root)};

    const selector = ":is(img, svg):not(svg *)";
    // Comics for Kindles have others behind it, to be shown when a part of it is tapped.
    const [picture, another] = [...body.querySelectorAll(selector)].filter((picture) => !isHidden(picture));
    const isAlone = picture && !another && sized(sizeOf(picture)) && text.nodes.every(
        (node) => !node.data.trim() || picture.contains(node) || isHidden(node.parentElement));
    if (!isAlone || isMeantSmall(picture)) return null;
    return {selector, ...sizeOf(picture), paper: paperOf(picture), largest: picture.localName === "img" ? 4 : Infinity};
  };

  return {
    get found() { return found; },
    sizeOf, boxesOf, sign,
    find: () => (found = look()),

    fit: () => {
      const {mx, my, zoom} = options, {width, height} = pages, {w, h, largest = Infinity} = found;
      const room = [width - 2 * mx, height - 2 * my];
      // A web comic in one long strip would stay too small to read: enlarged, only a part is to fit.
      const longest = (zoom > 1 ? 2 : Infinity) * Math.min(w, h);
      const scale = zoom * Math.min(room[0] / Math.min(w, longest), room[1] / Math.min(h, longest), largest);
      const partsOf = (length, room) => Math.max(Math.ceil(scale * length / room - 0.01), 1);
      parts = {scale, columns: partsOf(w, width), rows: partsOf(h, room[1])};
      pages.setCount(parts.columns * parts.rows);
      pages.show(pages.now);
    },
    showPart: () => {
      const {scale, columns, rows} = parts, {now, width, height} = pages, {my} = options;
      const column = now % columns, row = Math.floor(now / columns);
      const part = (room, at, of) => Math.round(room * (of > 1 ? at / (of - 1) : 0.5));
      const x = part(width - scale * found.w, chapter.leftwards ? columns - 1 - column : column, columns);
      const y = my + part(height - 2 * my - scale * found.h, row, rows);
      root.style.setProperty("--qvl-part", `${x}px, ${y}px`);
    },

    // To a fixed page, the window is as large as the page itself.
    passes: [{
      rule: (style) => Object.fromEntries([...style].flatMap((name) => {
        const [, number, unit] = /^(-?[\d.]+)v([wh])$/.exec(style.getPropertyValue(name)) ?? [];
        return unit ? [[name, `${number * found[unit] / 100}px`]] : [];
      })),
    }],

    sheet: () => {
      const {bg, my} = options, {selector, w, h, paper} = found, zoom = parts.scale;
      const edge = `0 0 0 ${1 / zoom}px #8884`;
      // The background of a root fills the window, so there the paper is a shadow within.
      const sheet = selector === ":root"
          ? `box-shadow: ${edge}, inset 0 0 0 ${w + h}px ${/^rgba?\(.*?\)/.exec(paper) ?? "#fff"} !important;`
          : `box-shadow: ${edge} !important; background: ${paper} !important;`;
      return `
        :root { overflow: hidden !important; background: ${bg} !important; }
        :root::before, :root::after { content: ""; position: fixed; z-index: 1; inset: 0 0 auto; height: ${my}px;
          background: ${bg}; }  /* where the window has its controls */
        :root::after { inset: auto 0 0; }
        ${selector === "body" ? "" : "body { background: none !important; }"}
        ${selector} { position: fixed !important; inset: 0 auto auto 0 !important; margin: 0 !important;
          box-sizing: border-box !important; width: ${w}px !important; height: ${h}px !important;
          min-width: 0 !important; min-height: 0 !important; max-width: none !important; max-height: none !important;
          overflow: clip !important; transform-origin: 0 0 !important;
          transform: translate(var(--qvl-part)) scale(${zoom}) !important; ${sheet} }`;
    },
  };
})();
