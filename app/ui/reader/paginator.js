// Lays out a chapter as pages, one column each, and speaks with the reader's window. Runs beside the document, in a
// world of its own, and leaves its text as it is. Offsets count the characters of the flattened text: that of the
// document, with one blank for each run of white space.
(() => {
  if (window.qvl) return;

  const root = document.documentElement, body = document.body;
  // Of a saved web page: other sizes of its pictures, which the book has left where they were. A picture keeps the scale
  // of the one that was chosen, so another takes its place.
  for (const picture of document.querySelectorAll(":is(img[src], source)[srcset]")) {
    picture.removeAttribute("srcset");
    picture.replaceWith(picture.cloneNode());
  }
  const options = {bg: "#fff", fg: "#000", link: "#a00", scale: 1, zoom: 1, themed: false, dark: false, whole: true,
                   mx: 24, my: 32, hl: {}};
  // Has the book laid it out itself? Do its pages run to the left? The ids that its contents name in it
  let chapter = {fixed: false, leftwards: false, anchors: []};
  let number;                // of this document; messages of an earlier one are not taken for its own
  let page = 0, count = 1;
  let top = null;            // the first character on the page; null: it has no text
  let wanted = null;         // where to go when the fonts are there; null: stay
  let reached = 0;           // the offset of what the reader went to, as a link's end, while its page is shown
  let isSettling = false, isStale = true;
  let width = 0, height = 0; // of the window, at the last layout
  let marks = [], names = [];
  let hasSelection = false, hadSelection = false;

  const post = (message) => {
    const json = JSON.stringify({document: number, ...message});
    qt.webChannelTransport.send(JSON.stringify({type: 6, id: 0, object: "reader", method: "post", args: [json]}));
  };

  // The first number below `end` for which `test` holds, if it holds for all that follow; else `end`.
  const first = (end, test) => {
    let from = 0;
    while (from < end) {
      const middle = (from + end) >> 1;
      if (test(middle)) end = middle;
      else from = middle + 1;
    }
    return from;
  };

  // --- The flattened text. Nothing changes the document, so it is built once.

  const flatten = (text, afterBlank) => (afterBlank ? text.replace(/^\s+/, "") : text).replace(/[^\S ]\s*| \s+/g, " ");

  let built;
  const flat = () => {
    if (built) return built;
    const nodes = [], starts = [], afterBlank = [], parts = [];
    const walker = document.createTreeWalker(body ?? root, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_CDATA_SECTION);
    let length = 0, blank = true;
    for (let node; (node = walker.nextNode());) {
      const part = flatten(node.data, blank);
      nodes.push(node), starts.push(length), afterBlank.push(blank), parts.push(part);
      length += part.length;
      if (part) blank = part.endsWith(" ");
    }
    return built = {text: parts.join(""), nodes, starts, afterBlank};
  };

  // Where the character stands: the number of its text node, and the offset in it.
  const placeOf = (index) => {
    const {text, nodes, starts, afterBlank} = flat();
    const node = first(nodes.length, (i) => starts[i] > index) - 1, data = nodes[node].data;
    let left = index - starts[node];
    if ((starts[node + 1] ?? text.length) - starts[node] === data.length) return [node, left];
    for (let offset = 0, blank = afterBlank[node];; ++offset) {
      const isBlank = /\s/.test(data[offset]);
      if (isBlank && blank) continue;
      if (left-- === 0) return [node, offset];
      blank = isBlank;
    }
  };

  // How many characters stand before a boundary of a range.
  const charactersBefore = (container, offset) => {
    const {text, nodes, starts, afterBlank} = flat(), at = document.createRange();
    at.setStart(container, offset);
    const node = first(nodes.length, (i) => at.comparePoint(nodes[i], nodes[i].length) > 0);
    if (node === nodes.length) return text.length;
    const isWithin = nodes[node] === container;
    return starts[node] + (isWithin ? flatten(container.data.slice(0, offset), afterBlank[node]).length : 0);
  };

  const rangeOf = (start, end) => {
    const {nodes} = flat(), range = document.createRange();
    const [from, offset] = placeOf(start), [to, last] = placeOf(end - 1);
    range.setStart(nodes[from], offset);
    range.setEnd(nodes[to], last + 1);
    return range;
  };

  // --- Pages

  const within = (number) => Math.min(Math.max(number, 0), count - 1) || 0;

  // Pages lie beside each other as the letters of a line do: to the right, to the left, or, in vertical text, below
  // each other. This is all that knows of it.
  const flow = {
    mode: "horizontal-tb", direction: "ltr",
    get isVertical() { return this.mode !== "horizontal-tb"; },
    get sign() { return this.direction === "rtl" ? -1 : 1; },
    get step() { return this.isVertical ? height : width; },
    get extent() { return this.isVertical ? "height" : "width"; },
    get length() {
      const {scrollWidth, scrollHeight} = document.scrollingElement ?? root;
      return this.isVertical ? scrollHeight : scrollWidth;
    },
    startOf({left, right, top, bottom}) {
      const [from, to, scrolled] = this.isVertical ? [top, bottom, scrollY] : [left, right, scrollX];
      return this.sign > 0 ? from + scrolled : this.step - to - scrolled;
    },
    scrollOf(page) { return this.isVertical ? [0, this.sign * page * height] : [this.sign * page * width, 0]; },
  };
  const pageAt = (box) => piece ? page : within(Math.floor(flow.startOf(box) / flow.step));

  // A character without a box, as in hidden text, counts as the next one that has a box. Infinity: there is none.
  const pageOf = (index) => {
    const {text, starts} = flat();
    while (index < text.length) {
      const box = rangeOf(index, index + 1).getClientRects()[0];
      if (box) return pageAt(box);
      index = text[index] === " " ? index + 1 : starts[placeOf(index)[0] + 1] ?? text.length;
    }
    return Infinity;
  };

  const topOf = (page) => first(flat().text.length, (index) => pageOf(index) >= page);

  // The first character that can be read on a page; null: it has no text.
  const textOn = (page) => {
    const start = topOf(page), index = flat().text[start] === " " ? start + 1 : start;
    return pageOf(index) === page ? index : null;
  };

  // Without halves of a character at its ends, which no message can carry.
  const cut = (from, to) => flat().text.slice(Math.max(from, 0), to)
      .replace(/^[\uDC00-\uDFFF]/, "").replace(/[\uD800-\uDBFF]$/, "");

  const elementOf = (id) => document.getElementById(id) ?? document.getElementsByName(id)[0];
  // An empty element, as the anchor before a heading, belongs to what follows it, which may begin on the next page.
  const pageOfElement = (element) => {
    const box = element.getClientRects()[0], drawn = "img, svg, video, audio, object, iframe";
    if (box && (element.textContent.trim() || element.matches(drawn))) return pageAt(box);
    const isBehind = (other) => element.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING;
    const picture = [...document.querySelectorAll(drawn)].find(isBehind)?.getClientRects()[0];
    const next = Math.min(pageOf(charactersBefore(element, 0)), picture ? pageAt(picture) : Infinity);
    return next === Infinity && box ? pageAt(box) : next;
  };

  // The last of the contents' anchors at or before a character; "": there is none. The first one counts from the top of
  // its page, and from that of the document when it is missing.
  let anchors;
  const anchorAt = (index) => {
    anchors ??= chapter.anchors.flatMap((id, i) => {
      const element = id && elementOf(id);
      return element ? {id, element, start: charactersBefore(element, 0)} : id && i > 0 ? [] : {id, start: 0};
    }).sort((a, b) => a.start - b.start);
    const passed = anchors.slice(0, Math.max(first(anchors.length, (i) => anchors[i].start > index), 1));
    return passed.findLast(({element}) => !element || pageOfElement(element) <= page)?.id ?? "";
  };

  const report = (isSamePlace = false) => {
    const quote = top === null ? null
        : {before: cut(top - 40, top), highlight: cut(top, top + 60), after: cut(top + 60, top + 100)};
    const at = Math.max(top ?? topOf(page), reached), anchor = anchorAt(at);
    const isChapter = anchors.some(({start}) => Math.abs(start - at) <= 1);  // but for a blank
    const place = piece ? {page: 0, count: 1, progression: 0, picture: true} : {page, count, progression: page / count};
    post({type: "position", ...place, quote, anchor,
          ...isChapter && {chapter: true}, ...isSamePlace && {again: true}});
  };

  const isOnPage = (element, at = page) => [...element.getClientRects()].some((box) => pageAt(box) === at);

  const hasGround = (element) => {
    const {backgroundColor, backgroundImage} = getComputedStyle(element);
    return backgroundColor !== "rgba(0, 0, 0, 0)" || backgroundImage !== "none";
  };
  const isSeen = (element) => element.matches("img, svg, video, audio, object, iframe") ||
      getComputedStyle(element).borderStyle !== "none" || hasGround(element);
  const hasText = (node, page) => {  // a float's text may stand behind what follows it
    const range = document.createRange();
    range.selectNodeContents(node);
    return /\S/.test(node.data) && isOnPage(range, page);
  };
  const isEmpty = (page) => textOn(page) === null && !flat().nodes.some((node) => hasText(node, page)) &&
      ![...body?.querySelectorAll("*") ?? []].some((element) => isOnPage(element, page) && isSeen(element));

  const show = (to) => {
    page = within(to);
    piece ? showPart() : scrollTo(...flow.scrollOf(page));
  };

  const turnTo = (to, aim = 0) => {
    show(to);
    reached = aim;
    if (document.activeElement && !isOnPage(document.activeElement)) document.activeElement.blur();
    if (hasSelection) post({type: "selection", box: null});  // it stood on the page before
    hasSelection = false;
    top = textOn(page);
    report();
  };

  // --- The look

  const style = new CSSStyleSheet(), formulaStyle = new CSSStyleSheet();
  document.adoptedStyleSheets = [formulaStyle, style];
  // The engine draws marked letters twice, which makes them bold unless the second ones are transparent.
  const highlight = (name, look) => `::highlight(qvl-hl-${name}) { color: transparent; ${look}; }`;
  const markSheet = ({fg, link, hl}) => `
      ::selection { background: ${link}40; }
      [qvl-quoting] rt { visibility: hidden !important; }
      ${Object.entries(hl).map(([name, colour]) => highlight(name, `background-color: ${colour}`)).join(" ")}
      ${highlight("note", `text-decoration: underline dotted ${fg} 1.5px`)}
      svg ${highlight("note", "text-decoration: none")}  /* a line below the text of a drawing crashes the engine */`;

  // Lines of some 75 letters are read best. What a wide window has beyond that becomes margin, in whole pixels.
  const margins = () => {
    const {scale, mx, my} = options, side = Math.max(mx, Math.floor((width - 608 * scale) / 2));
    const [line, lines] = [width - 2 * side, height - 2 * my];
    return flow.isVertical ? {side, gap: 2 * my, column: lines, depth: line}
                           : {side, gap: 2 * side, column: line, depth: lines};
  };

  // What still moves when the pages are counted would end elsewhere. Other books would only take longer to lay out.
  let hasMotion = false;
  const motionless = "transition: none !important; animation-delay: 0s !important; animation-duration: 0s !important;";

  // The important rules of a layer win over those of the book, however it names its elements.
  const textSheet = () => {
    const {bg, fg, link, scale, themed, dark, whole, my} = options, {side, gap, column, depth} = margins();
    const stillness = hasMotion ? motionless : "";
    const rows = ":is([qvl-parted], [qvl-parted] > *) > tr";
    return `
      @layer {
        :root, body { writing-mode: ${flow.mode} !important; direction: ${flow.direction} !important;
          display: block !important; position: static !important; float: none !important; zoom: 1 !important;
          margin: 0 !important; border: 0 !important; outline: 0 !important; box-shadow: none !important;
          width: ${width}px !important; height: ${height}px !important; min-width: 0 !important;
          min-height: 0 !important; max-width: none !important; max-height: none !important;
          transform: none !important; translate: none !important; rotate: none !important; scale: none !important;
          perspective: none !important; filter: none !important; clip-path: none !important;
          -webkit-mask: none !important; contain: none !important; content-visibility: visible !important;
          scroll-behavior: auto !important; scroll-snap-type: none !important; ${stillness} }
        :root::before, :root::after, body::before, body::after { content: none !important; }
        :root { overflow: hidden !important; padding: 0 !important; background: ${bg} !important;
          font-size: ${scale * rem * 100}% !important; }
        body { --qvl-margin: ${gap / 2}px; padding: ${my}px ${side}px !important; box-sizing: border-box !important;
          columns: var(--qvl-columns, ${column}px auto) !important; column-gap: ${gap}px !important;
          column-fill: auto !important; column-rule: none !important; overflow: visible !important;
          color: ${fg} !important; background: transparent !important; }
        /* With margins and padding, an element is as wide as there is room. In a table's cell, a picture would take its
           whole size then. */
        body *:not(math *, svg *) { max-inline-size: -webkit-fill-available !important;
          min-inline-size: auto !important; transform: none !important;
          translate: none !important; rotate: none !important; scale: none !important; column-span: none !important;
          contain: none !important; content-visibility: visible !important; ${stillness} }
        body :is(img, svg, video, object, iframe) { max-inline-size: var(--qvl-length, 100%) !important; }
        h1, h2, h3, h4, h5, h6 { break-after: avoid !important; break-inside: avoid !important; }
        /* An empty section, or the empty line of an anchor, would part two headings. */
        :is(h1, h2, h3, h4, h5, h6) + :empty { break-after: avoid !important; }
        :is(h1, h2, h3, h4, h5, h6) + * > :empty:first-child + * { break-before: avoid !important; }
        ${themed ? `body *:not(:where(:any-link, svg, svg *)) { color: inherit !important;
          background-color: var(--qvl-line, transparent) !important; }
        body *:not(:empty, svg *) { background-image: none !important; }  /* words on it were made for its colours */`
                 : ""}
        /* Many drawings are black ink on nothing. */
        ${dark ? "body img { color: #000 !important; background-color: #fff !important; }" : ""}
        :any-link, :any-link * { color: ${link} !important; }
        img, svg, video { --qvl-room: min(var(--qvl-depth, ${depth}px),
            ${depth}px - min(var(--qvl-around, 0px), ${depth / 2}px));
          max-block-size: var(--qvl-room) !important; }
        table { inline-size: auto !important; table-layout: auto !important; }
        table { break-inside: var(--qvl-break, ${whole ? "avoid" : "auto"}) !important; }
        table { clear: both !important; }  /* beside a float that runs over pages, it makes the engine crash */
        [qvl-narrowed] * { overflow-wrap: anywhere !important; }
        [qvl-narrowed] :is(div, p, pre, table) { inline-size: auto !important; }
        [qvl-narrowed] :is(td, th) { white-space: normal !important; padding-inline: 0.2em !important; }
        [qvl-parted], [qvl-parted] > *, ${rows} { display: var(--qvl-display) !important;
          break-inside: var(--qvl-break) !important; }
        [qvl-parted], ${rows} > * { ${flow.extent}: var(--qvl-size) !important; box-sizing: border-box !important; }
        ${rows} { table-layout: fixed !important; inline-size: 100% !important; padding: 0 !important; }
        ${rows} + tr, [qvl-parted] > :is(thead, tbody, tfoot) + * {
          margin-block-start: calc(0px - var(--qvl-gap)) !important; }
        pre { white-space: pre-wrap !important; }
      }
      body { line-height: 1.5; overflow-wrap: break-word; }
      :where(pre) { text-align: start; }  /* its long lines are broken, so they would be spaced out */
      ${themed ? `body *:not(a, svg, svg *) { border-color: currentColor; }
      :where(svg) { color: #000; background-color: #fff; }` : ""}
      :where([qvl-holds-floats])::after { content: ""; display: block; clear: both; }
      img, svg, video { object-fit: contain; break-inside: avoid; }`;
  };

  // --- Pages that are one piece: those of a fixed layout, drawings, and pictures alone

  let piece;  // its selector, its own size, and its paper; null: the document is text
  let parts;  // of an enlarged one. They follow each other as the pages of a text do, row by row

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
  const isHidden = (element) => element && element !== body && element !== root &&
      (getComputedStyle(element).display === "none" || isHidden(element.parentElement));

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

  const findPiece = () => {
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
    const isAlone = picture && !another && sized(sizeOf(picture)) && flat().nodes.every(
        (node) => !node.data.trim() || picture.contains(node) || isHidden(node.parentElement));
    if (!isAlone || isMeantSmall(picture)) return null;
    return {selector, ...sizeOf(picture), paper: paperOf(picture), largest: picture.localName === "img" ? 4 : Infinity};
  };

  const fitPiece = () => {
    const {mx, my, zoom} = options, {w, h, largest = Infinity} = piece, room = [width - 2 * mx, height - 2 * my];
    // A web comic in one long strip would stay too small to read: enlarged, only a part is to fit.
    const longest = (zoom > 1 ? 2 : Infinity) * Math.min(w, h);
    const scale = zoom * Math.min(room[0] / Math.min(w, longest), room[1] / Math.min(h, longest), largest);
    const partsOf = (length, room) => Math.max(Math.ceil(scale * length / room - 0.01), 1);
    parts = {scale, columns: partsOf(w, width), rows: partsOf(h, room[1])};
    count = parts.columns * parts.rows;
  };
  const showPart = () => {
    const {scale, columns, rows} = parts, column = page % columns, row = Math.floor(page / columns), {my} = options;
    const part = (room, at, of) => Math.round(room * (of > 1 ? at / (of - 1) : 0.5));
    const x = part(width - scale * piece.w, chapter.leftwards ? columns - 1 - column : column, columns);
    root.style.setProperty("--qvl-part", `${x}px, ${my + part(height - 2 * my - scale * piece.h, row, rows)}px`);
  };

  const pieceSheet = () => {
    const {bg, my} = options, {selector, w, h, paper} = piece, zoom = parts.scale;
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
  };

  // To a fixed page, the window is as large as the page itself.
  const pin = (style) => {
    for (const name of [...style]) {
      const value = style.getPropertyValue(name), [, number, unit] = /^(-?[\d.]+)v([wh])$/.exec(value) ?? [];
      if (unit) style.setProperty(name, `${number * piece[unit] / 100}px`, style.getPropertyPriority(name));
    }
  };

  // --- Laying out

  // The reader's text size is that of the root. What a book sets in fixed units becomes a part of it, to follow it too.
  let rem = 1;  // of the usual one, without the reader's size
  const words = {"xx-small": 9, "x-small": 10, small: 13, medium: 16, large: 18, "x-large": 24, "xx-large": 32};
  const units = {px: 1, pt: 4 / 3, pc: 16, in: 96, cm: 96 / 2.54, mm: 96 / 25.4};
  const loosen = (style) => {
    for (const name of ["font-size", "line-height"]) {
      const value = style.getPropertyValue(name), [, number, unit] = /^([\d.]+)([a-z]+)$/.exec(value) ?? [];
      const pixels = words[value] ?? number * units[unit];
      if (pixels) style.setProperty(name, `${pixels / 16 / rem}rem`, style.getPropertyPriority(name));
    }
  };
  // Some books make the root smaller to count in tenths of it, and their text larger again.
  const findRem = () => {
    const {text, nodes} = flat(), size = (element) => parseFloat(getComputedStyle(element).fontSize) / 16;
    const own = size(root), words = text && nodes[placeOf(text.length >> 1)[0]].parentElement;
    rem = own < 1 && words && size(words) > own ? own : 1;
  };
  // The words of a drawing have its own measure, and would grow out of its boxes.
  const keepLabels = () => {
    const labels = [...body?.querySelectorAll("svg :is(text, text *, foreignObject *)") ?? []];
    const sizes = labels.map((label) => getComputedStyle(label).fontSize);
    labels.forEach(({style}, i) => style?.setProperty("font-size", sizes[i], "important"));
  };
  const rulesOf = (sheet) => {
    try {
      return sheet.cssRules ?? [];
    } catch {  // it lies outside the book, so it was not loaded
      return [];
    }
  };
  const changeStyles = (change) => {
    const changeAll = (sheet) => {
      for (const rule of rulesOf(sheet)) {
        if (rule.style) change(rule.style, rule.selectorText);
        changeAll(rule.styleSheet ?? rule);
      }
    };
    for (const sheet of document.styleSheets) changeAll(sheet);
    for (const element of document.querySelectorAll("[style]")) if (element.style) change(element.style, element);
  };

  // A box as high as the book's own letters need must grow with those of the reader, or lines would lie over each other.
  // That of a picture stays as it is.
  const letGrow = (style, of) => {
    const pictures = ":is(img, svg, video, object, iframe)", across = flow.isVertical ? "width" : "height";
    const others = `:is(${pictures}, svg *, hr, table, table *, math *)`;
    const [, number = 0, unit = ""] = /^([\d.]+)([a-z%]+)$/.exec(style[across]) ?? [];
    const isLine = number < (unit.endsWith("em") ? 1 : 16);
    if (isLine && !style[`max-${across}`]) return;
    if (of instanceof Element ? of.matches(others) || of.querySelector(pictures)
                              : document.querySelector(`:is(${of})${others}, :is(${of}) ${pictures}`)) return;
    const change = (name, value) => style.setProperty(name, value, style.getPropertyPriority(name));
    if (style[`max-${across}`]) change(`max-${across}`, "none");
    if (!isLine) change(`min-${across}`, style[`min-${across}`] || style[across]), change(across, "auto");
  };

  // General tools write Arabic and Hebrew without a word about their direction, and headings for the left.
  const isWrittenLeftwards = () => {
    const letters = flat().text.slice(0, 5000).match(/\p{L}/gu) ?? [];
    const leftwards = letters.filter((letter) => /[\u0590-\u08FF\uFB1D-\uFDFF\uFE70-\uFEFF]/.test(letter));
    return leftwards.length > letters.length / 2;
  };
  const unfix = (style) => {
    if (style.textAlign === "left") style.setProperty("text-align", "start", style.getPropertyPriority("text-align"));
  };

  // The writing mode may be that of an element around all of the text.
  const findFlow = () => {
    let around = body ?? root;
    flow.direction = getComputedStyle(around).direction;
    if (flow.direction === "ltr" && !root.dir && !body?.dir && isWrittenLeftwards())
      flow.direction = "rtl", changeStyles(unfix);
    const hasNoText = ({childNodes}) => [...childNodes].every((node) => !(node instanceof Text && node.data.trim()));
    while (around.childElementCount === 1 && hasNoText(around)) around = around.firstElementChild;
    flow.mode = getComputedStyle(around).writingMode;
  };

  // What a book's rules can do to lines in columns: push them out, hide the rest of them, or tie them to one piece that
  // fits on no page. Most books have no such rule, and then no element is asked.
  const traps = /[ (]-[.\d]|position|overflow|white-space|writing-mode|inline-|grid|flex|var\(/;
  let hasTraps = false;
  const lookForTraps = (style) => {
    const isPage = /^(html|body|:root)$/.test(style.parentRule?.selectorText);  // only what its elements inherit matters
    hasMotion ||= /animation|transition/.test(style.cssText);
    hasTraps ||= (isPage ? /white-space|text-indent/ : traps).test(style.cssText);
  };

  // What stands in the elements themselves would win over the page's own rules.
  const giveWay = () => {
    for (const {style} of [root, ...body ? [body] : []])
      for (const name of [...style]) style.setProperty(name, style.getPropertyValue(name));
  };

  // What the book begins on a new page. To the engine a page here is a column, and it would leave an empty one where
  // nothing is to be seen since the last, as behind an anchor.
  const breakPages = () => {
    const isBreak = (value) => /^(page|left|right|recto|verso|column)$/.test(value), selectors = [`[style*="break-" i]`];
    let hasBreaks = false;
    changeStyles((style, of) => {
      if (!isBreak(style.breakBefore) && !isBreak(style.breakAfter)) return;
      hasBreaks = true;
      if (typeof of === "string") selectors.push(of);
    });
    if (!hasBreaks || !body) return;
    const {nodes} = flat(), pictures = [...body.querySelectorAll("img, svg:not(svg *), video, audio, object, iframe")];
    const at = document.createRange(), isBehind = (node) => at.comparePoint(node, 0) > 0, places = [];
    for (const element of body.querySelectorAll(`:is(${selectors}):not(table *)`)) {
      const {breakBefore, breakAfter, display} = getComputedStyle(element);
      if (display === "inline" || isHidden(element)) continue;  // it begins none
      for (const [name, value] of [["break-before", breakBefore], ["break-after", breakAfter]]) {
        if (!isBreak(value)) continue;
        name === "break-before" ? at.setStartBefore(element) : at.setStartAfter(element);
        at.collapse(true);
        places.push({element, name, text: first(nodes.length, (i) => isBehind(nodes[i])),
                     picture: first(pictures.length, (i) => isBehind(pictures[i]))});
      }
    }
    let last = {text: 0, picture: 0};
    for (const place of places.sort((a, b) => a.text + a.picture - b.text - b.picture)) {
      const isNeeded = pictures.slice(last.picture, place.picture).some((picture) => !isHidden(picture)) ||
          nodes.slice(last.text, place.text).some(({data, parentElement}) => data.trim() && !isHidden(parentElement));
      place.element.style?.setProperty(place.name, isNeeded ? "column" : "auto", "important");
      if (isNeeded) last = place;
    }
  };

  const lightness = (colour) => colour.match(/[\d.]+/g).slice(0, 3).reduce((sum, part) => sum + Number(part), 0);
  const notLinked = ":not(:any-link, :any-link *, svg, svg *)";
  // White letters that lay on a picture stand on the page now, or on a ground that the book has drawn behind them.
  const isLost = (words) => {
    const light = lightness(getComputedStyle(words).color);
    let ground = words;
    while (ground !== body && !hasGround(ground)) ground = ground.parentElement;
    return light >= 510 && (ground === body || light - lightness(getComputedStyle(ground).backgroundColor) <= 255);
  };

  // What the book has drawn for its own paper: white words on a dark page, and lines that are a filled box.
  const keepInk = () => {
    const colourOf = (element) => getComputedStyle(element).backgroundColor;
    const isDark = [root, body].some((page) => page && hasGround(page) && lightness(colourOf(page)) < 510);
    const white = isDark ? [...body?.querySelectorAll(notLinked) ?? []].filter(isLost) : [];
    const lines = [...body?.querySelectorAll("hr, div:empty") ?? []].filter(
        (line) => colourOf(line) !== "rgba(0, 0, 0, 0)" && parseFloat(getComputedStyle(line).blockSize) < 6);
    for (const {style} of white) style?.setProperty("color", "inherit", "important");
    for (const {style} of lines) style?.setProperty("--qvl-line", "currentColor");
  };

  const tamed = (element, {column, depth, side}) => {
    const look = getComputedStyle(element), across = flow.isVertical ? "width" : "height";
    const px = (name) => parseFloat(look[name]) || 0, changes = {}, far = 48;  // more than lines hang or overlap
    let white = [];
    const box = element.getBoundingClientRect(), isPicture = element.matches("img, svg, video, audio, object, iframe");
    if (px("marginInlineStart") < 0) changes["margin-inline-start"] = "0";
    if (px("marginInlineEnd") < 0) changes["margin-inline-end"] = "0";
    if (px("marginBlockStart") < -far) changes["margin-block-start"] = "0";
    if (px("marginBlockEnd") < -far) changes["margin-block-end"] = "0";
    if (px("textIndent") + px("marginInlineStart") + px("paddingInlineStart") < -side) changes["text-indent"] = "0";
    const isSmall = box.width <= 1 || box.height <= 1;  // hidden from the eye only, for those who listen
    if (look.position !== "static" && !isSmall) {
      const isMoved = Math.abs(px("left")) > far || Math.abs(px("top")) > far, isLaidOver = look.position !== "relative";
      if (isLaidOver && Math.min(px("left"), px("top")) < -999) changes.display = "none";
      else if (isLaidOver || isMoved) changes.position = "static";
      if (isLaidOver) white = [element, ...element.querySelectorAll(notLinked)].filter(isLost);
    }
    if (look.overflow !== "visible" && !isSmall && !isPicture)
      Object.assign(
          changes, {overflow: "visible", "block-size": "auto", "min-block-size": "0", "max-block-size": "none"});
    if (/^(nowrap|pre)$/.test(look.whiteSpace) && element.textContent.length > 12)
      changes["white-space"] = look.whiteSpace === "pre" ? "pre-wrap" : "normal";
    const isPiece = /^inline-|grid/.test(look.display) || look.writingMode !== flow.mode;
    const isTooWide = element.scrollWidth > element.clientWidth + 1;
    const isTooLarge = () => {
      const parts = [...element.getClientRects()], sum = parts.reduce((sum, part) => sum + part[across], 0);
      return isTooWide || sum > depth + 1 || parts.some((part) => part[flow.extent] > column + 1);
    };
    if (!isPicture && (isPiece ? isTooLarge() : look.display === "flex" && isTooWide))
      Object.assign(changes, {display: "block", "writing-mode": flow.mode});
    // What is around it was made for what stood there without it, unless it is a ground for just these words.
    const around = changes.position && element.parentElement !== body ? element.parentElement : null;
    const isTooSmall = around && (!hasGround(around) || around.querySelector("img, svg"));
    return [...Object.entries(changes).map((change) => [element, ...change]),
            ...white.map((words) => [words, "color", "inherit"]),
            ...isTooSmall ? [[around, "block-size", "auto"], [around, "min-block-size", "0"]] : []];
  };

  // What hides its overflow ends below its floats, as a row of two languages that stand beside each other.
  const holderOf = (float) => {
    let around = float.parentElement;
    while (around !== body && getComputedStyle(around).overflow === "visible") around = around.parentElement;
    return around !== body && /^(block|list-item)$/.test(getComputedStyle(around).display) ? [around] : [];
  };

  // The numbers of a list without an indent hang into the margin of the page, and would be cut where that is narrower.
  const indented = (list) => {
    const item = list.querySelector(":scope > li"), looks = item ? [list, item].map((of) => getComputedStyle(of)) : [];
    const {listStyleType: type, listStylePosition: position} = looks[1] ?? {};
    if (!item || type === "none" || position === "inside") return [];
    const ems = (look, name) => (parseFloat(look[name]) || 0) / parseFloat(looks[0].fontSize);
    const indent = looks.reduce(
        (sum, look) => sum + ems(look, "marginInlineStart") + ems(look, "paddingInlineStart"), 0);
    const last = list.localName === "ul" ? "•" : `${list.start + list.children.length - 1}`;
    const missing = 0.6 * ((/roman/.test(type) ? 3 : last.length) + 1) - indent;
    const room = `calc(${ems(looks[0], "paddingInlineStart")}em + max(0px, ${missing}em - var(--qvl-margin)))`;
    return missing > 0 ? [[list, "padding-inline-start", room]] : [];
  };

  const marginsOf = (look) => ["Start", "End"].flatMap(
      (side) => [`marginBlock${side}`, `paddingBlock${side}`, `borderBlock${side}Width`])
      .reduce((sum, name) => sum + Math.max(parseFloat(look[name]) || 0, 0), 0);
  // The depth of what should stand on the page of a picture, if it is short.
  const captionOf = (figure, picture, {breakInside, display}) => {
    if (display !== "block" || (breakInside !== "avoid" && figure.localName !== "figure")) return 0;
    const across = flow.isVertical ? "width" : "height";
    const depth = [...figure.children].filter((part) => !part.contains(picture)).reduce((sum, part) =>
        [...part.getClientRects()].reduce((sum, box) => sum + box[across], sum + marginsOf(getComputedStyle(part))), 0);
    return depth < margins().depth / 3 ? depth : 0;
  };

  // A picture must leave room for the margins around it, or it moves on and leaves an empty page. The indent of a
  // paragraph would push it past the edge.
  const tame = () => {
    const elements = hasTraps ? [...body?.getElementsByTagNameNS(body.namespaceURI, "*") ?? []] : [], page = margins();
    const changes = elements.flatMap((element) => tamed(element, page));
    const holders = elements.filter((element) => getComputedStyle(element).float !== "none").flatMap(holderOf);
    for (const list of body?.querySelectorAll("ol, ul") ?? []) changes.push(...indented(list));
    const letters = 16 * options.scale * rem;
    for (const picture of body?.querySelectorAll("img, svg, video") ?? []) {
      let around = letters / 2;  // below the line that it stands on
      for (let element = picture; element !== body; element = element.parentElement) {
        const look = getComputedStyle(element);
        if (parseFloat(look.textIndent) > 0 && !element.textContent.trim()) changes.push([element, "text-indent", "0"]);
        around += marginsOf(look) + (element === picture ? 0 : captionOf(element, picture, look));
      }
      changes.push([picture, "--qvl-around", `${around / letters}rem`]);
    }
    // All are read first, or each change would lay out the document again.
    for (const [element, name, value] of changes) element.style?.setProperty(name, value, "important");
    for (const element of holders) element.setAttribute("qvl-holds-floats", "");
  };

  // They wait for a reader that shows them beside the text.
  const showNotes = () => {
    const notes = body?.querySelectorAll(':is(aside, div, section, p):is([*|type~="footnote"], [*|type~="footnotes"])');
    const hidden = [...notes ?? []].filter((note) => getComputedStyle(note).display === "none");
    for (const {style} of hidden) style.setProperty("display", "block", "important");
  };

  // The page's limits for pictures win over those of the book, which may make a logo or an ornament small.
  const keepSmall = () => {
    const half = Math.min(width, height) / 2;  // a larger one may be that of the window, which can change
    const inLetters = (limit) => limit.endsWith("px") && parseFloat(limit) < half &&
        `${parseFloat(limit) / 16 / rem}rem`;
    const limits = [...body?.querySelectorAll("img, svg:not(svg *)") ?? []].map((picture) => {
      const [{maxInlineSize: length, maxBlockSize: depth}, ...around] = boxesOf(picture);  // it may fill a small one
      const lengths = [length.endsWith("%") ? length : inLetters(length),
                       ...around.map(({maxInlineSize}) => inLetters(maxInlineSize))];
      return [picture.style, lengths.filter(Boolean), inLetters(depth)];
    });
    for (const [style, lengths, depth] of limits) {
      if (lengths.length) style.setProperty("--qvl-length", `min(100%, ${lengths})`);
      if (depth) style.setProperty("--qvl-depth", depth);
    }
  };

  // A picture whose height the book names would keep that when it is made as narrow as the page, and get gaps around it.
  const fitPictures = () => {
    const fitting = [...body?.querySelectorAll("img, svg:not(svg *)") ?? []].flatMap((picture) => {
      const {w, h} = sizeOf(picture), {inlineSize: length, blockSize: across} = getComputedStyle(picture);
      const isLarge = length.endsWith("%") || [length, across].some((size) => parseFloat(size) > sign);
      if (!(w > 0 && h > 0) || !/^(auto|[\d.]+px)$/.test(across) || !isLarge) return [];
      const ratio = flow.isVertical ? h / w : w / h, sizes = [`var(--qvl-room) * ${ratio}`];
      if (length !== "auto") sizes.push(length);
      if (across !== "auto") sizes.push(`${parseFloat(across) * ratio}px`);
      return [[picture.style, `min(${sizes})`]];
    });
    for (const [style, size] of fitting)
      style.setProperty("inline-size", size, "important"), style.setProperty("block-size", "auto", "important");
  };

  // Of a block within an inline element, as a paragraph in a link, the engine tells a wrong place once it is broken.
  const openInlines = () => {
    const inlines = ":is(a, abbr, b, big, cite, code, del, em, font, i, ins, object, q, s, small, span, strong, tt, u)";
    const blocks = ":is(article, blockquote, div, dl, figure, h1, h2, h3, h4, h5, h6, ol, p, pre, section, table, ul)";
    const isInline = (element) => getComputedStyle(element).display === "inline", opened = new Set();
    for (const block of body?.querySelectorAll(`${inlines} > ${blocks}`) ?? [])
      for (let around = block.parentElement; !isInline(block) && isInline(around); around = around.parentElement)
        opened.add(around);
    for (const element of opened) element.style.setProperty("display", "block", "important");
  };

  // The empty anchors that many books have behind a heading would part it from its text.
  const bindHeadings = () => {
    for (const heading of body?.querySelectorAll("h1, h2, h3, h4, h5, h6") ?? []) {
      let last = heading;
      while (last !== body && !last.nextElementSibling) last = last.parentElement;
      const isAnchor = (element) => element?.matches("a, span, p, div") && !element.textContent.trim() &&
          !element.querySelector(":not(a, span)") && element.style.breakAfter !== "column";
      for (let next = last; isAnchor(next = next.nextElementSibling);)
        for (const [name, value] of [["display", "block"], ["break-after", "avoid"]])
          next.style.setProperty(name, value, "important");
    }
  };

  // A cell beside several rows would tie them together. It stands in the first of them, above empty ones.
  const splitCells = (table) => {
    let section, above;  // by column: the cell that goes on there, and for how many rows
    for (const row of table.rows ?? []) {
      if (row.parentElement !== section) section = row.parentElement, above = [];
      let column = 0;
      for (const cell of [...row.cells, null]) {
        for (let over; (over = above[column])?.left > 0; column += over.cell.colSpan) {
          const next = over.cell.cloneNode(false);
          next.removeAttribute("id");
          next.style.setProperty("border-block-start", "none", "important");
          over.cell.style.setProperty("border-block-end", "none", "important");
          row.insertBefore(next, cell);
          over.cell = next, --over.left;
        }
        if (!cell) break;
        above[column] = {cell, left: (cell.rowSpan || Infinity) - 1};
        column += cell.colSpan;
        if (cell.rowSpan !== 1) cell.rowSpan = 1;
      }
    }
  };

  // Of a table's rows that move on to the next page the engine tells wrong places, and it draws their lines through the
  // text. So of a table that fits on no page each row becomes a table of its own, with cells as wide as before.
  // It is measured in one long column, as the engine takes seconds to break thousands of rows.
  const partTables = () => {
    const all = [...body?.querySelectorAll("table") ?? []];
    const isLarge = all.some(({rows}) => rows?.length > 99);
    if (isLarge) body.style.setProperty("--qvl-columns", "auto");
    // Many columns may need more than the page has, and would run on over those behind it.
    const end = flow.step - margins().gap / 2 + 1;
    const isWide = (table) => [...table.getClientRects()].some(
        (box) => flow.startOf(box) % flow.step + box[flow.extent] > end);
    for (const table of all.filter(isWide)) table.setAttribute("qvl-narrowed", "");
    if (!isLarge && !all.some((table) => table.getClientRects().length > 1)) return;
    body.style.setProperty("--qvl-columns", "auto");
    const kept = options.whole ? "avoid" : "auto";  // what fits on a page
    const tables = [], changes = [], {depth} = margins(), across = flow.isVertical ? "width" : "height";
    const depthOf = (part) => part.getBoundingClientRect()[across];
    all.filter((table) => depthOf(table) > depth).forEach(splitCells);
    for (const table of all) {
      const isLong = depthOf(table) > depth;
      changes.push([table, "--qvl-break", isLong ? "auto" : kept]);
      const rows = [...table.rows ?? []], cells = rows.flatMap((row) => [...row.cells]), look = getComputedStyle(table);
      if (!isLong || !cells.length) continue;
      tables.push(table);
      const line = getComputedStyle(cells.at(-1)).borderBlockEndWidth, space = look.borderSpacing.split(" ").at(-1);
      const isCollapsed = look.borderCollapse === "collapse";
      changes.push([table, "--qvl-gap", isCollapsed ? line : space]);
      for (const part of [table, ...table.children, ...rows]) {
        const isRow = part.localName === "tr", isHidden = /none|column/.test(getComputedStyle(part).display);
        const isWhole = isRow && depthOf(part) < depth / 2;
        changes.push([part, "--qvl-display", isHidden ? "none" : isRow ? "table" : "block"],
                     [part, "--qvl-break", isWhole ? kept : "auto"]);
        if (isRow && !isCollapsed) changes.push([part, "border", "0"]);  // which only now would be seen
        // Of a row that is broken itself, the engine draws lines that cells share through the text.
        if (isRow && isCollapsed)
          changes.push([part, "border-collapse", isWhole ? "collapse" : "separate"], [part, "border-spacing", "0"]);
      }
      for (const part of [table, ...cells])
        changes.push([part, "--qvl-size", `${part.getBoundingClientRect()[flow.extent]}px`]);
    }
    for (const [part, name, value] of changes) part.style?.setProperty(name, value);
    for (const table of tables) table.setAttribute("qvl-parted", "");
    body.style.removeProperty("--qvl-columns");
  };

  const overflowOf = (formula) => {
    const {column, depth} = margins(), across = flow.isVertical ? "width" : "height";
    const parts = [formula, ...formula.children].flatMap((part) => [...part.getClientRects()]);
    return Math.max(...parts.map((box) => Math.max(box[flow.extent] / column, box[across] / depth)));
  };

  const layOut = () => {
    if (!isStale && innerWidth === width && innerHeight === height) return;
    const isFirst = piece === undefined;
    isStale = false;
    width = innerWidth, height = innerHeight;
    // Laid out anew and not changed from what stands, or the engine may break tables at other places than before. The
    // first time, the window has hidden it: nobody sees a document without pages, and the engine lays it out only once.
    root.style.setProperty("display", "none", "important");
    root.removeAttribute("hidden");
    root.getBoundingClientRect();
    for (const name of ["qvl-parted", "qvl-narrowed"])
      for (const table of document.querySelectorAll(`[${name}]`)) table.removeAttribute(name);
    if (isFirst) {
      piece = findPiece();
      if (piece) changeStyles(pin);
      else findRem(), changeStyles(loosen), keepLabels(), keepInk(),
          changeStyles(lookForTraps), giveWay(), breakPages(), showNotes(), findFlow(), changeStyles(letGrow), keepSmall(),
          fitPictures(), openInlines(), bindHeadings();
      formulaStyle.replaceSync(formulas.prepare());
    }
    if (piece) fitPiece(), show(page);
    style.replaceSync((piece ? pieceSheet() : textSheet()) + markSheet(options));
    root.style.removeProperty("display");
    if (piece) return;
    if (isFirst) tame();
    formulas.fit(overflowOf);
    partTables();
    countPages();
  };

  const countPages = () => {
    root.style.setProperty(flow.extent, `${flow.step}px`, "important");
    count = Math.max(1, Math.ceil((flow.length - 2) / flow.step));
    while (count > 1 && isEmpty(count - 1)) --count;  // nobody turns to what an empty paragraph leaves at the end
    // The last column ends before its page does; the window scrolls to whole pages only.
    root.style.setProperty(flow.extent, `${count * flow.step}px`, "important");
  };

  // --- Going places

  // The occurrence nearest to where the page with this progression begins.
  const find = ({before = "", highlight, after = ""}, progression) => {
    if (!highlight) return;
    const {text} = flat(), near = topOf(within(Math.floor(progression * count + 1e-6)));
    // A stored place has lost the blanks at the ends of its parts.
    const join = (a, b) => a && b && text.includes(`${a} ${b}`) ? `${a} ${b}` : a + b;
    const lead = join(before, highlight), ahead = lead.length - highlight.length;
    for (const [passage, start] of [[join(lead, after), ahead], [lead, ahead], [highlight, 0]]) {
      const from = Math.max(near - start, 0);
      const next = text.indexOf(passage, from), last = text.lastIndexOf(passage, from);
      if (next >= 0 || last >= 0)
        return (last < 0 || (next >= 0 && next - from < from - last) ? next : last) + start;
    }
  };

  // The page, and the character there when one is meant.
  const placeOfTarget = ({fragment, quote, end, progression = 0}) => {
    const element = fragment && elementOf(fragment);
    if (element) return [pageOfElement(element), charactersBefore(element, 0)];
    const found = quote ? find(quote, progression) : undefined;
    if (found !== undefined) return [pageOf(found), found];
    return [end ? count - 1 : Math.floor(progression * count + 1e-6)];  // 15 / 22 * 22 is just under 15
  };

  const settle = (target, ended) => {
    wanted = target ?? wanted;
    if (isSettling) return;
    isSettling = true;
    if (piece === undefined) {  // only now does the engine know what fonts it needs
      layOut();
      isStale = document.fonts.status === "loading";
      document.fonts.ready.then(awaitSigns);
    }
    const settled = () => {
      isSettling = false;
      const to = wanted, progression = page / count;
      wanted = null;
      layOut();
      if (to) {
        turnTo(...placeOfTarget(to));
      } else if (top === null || piece) {
        turnTo(...placeOfTarget({progression}));
      } else {
        showAgain();
      }
      ended?.();
    };
    document.fonts.ready.then(settled, settled);
  };

  const showAgain = () => {  // the same character, however often pages move
    const aim = pageOf(reached);
    if (reached > top && aim > pageOf(top) && aim < count) top = reached;
    show(pageOf(top));
    report(true);
    if (hasSelection) reportSelection();
  };

  // What an <object> or <details> holds may appear only now.
  const grown = () => {
    if (!width || piece) return;
    if (isSettling) return void (isStale = true);
    const before = count;
    countPages();
    if (count === before) return;
    if (top === null) turnTo(page);
    else showAgain();
  };
  for (const type of ["load", "error", "toggle", "loadedmetadata"])
    document.addEventListener(type, () => requestAnimationFrame(grown), true);

  // So may what a style puts into the text, as the sign before a note. Those pictures tell nobody that they are there.
  const awaitSigns = () => {
    const signs = new Set();
    changeStyles(({content, listStyleImage, parentRule}) => {
      for (const [, url] of `${content} ${listStyleImage}`.matchAll(/url\("(.*?)"\)/g))
        signs.add(new URL(url, parentRule?.parentStyleSheet.href ?? document.baseURI).href);
    });
    const come = (src) => new Promise((done) => Object.assign(new Image(), {onload: done, onerror: done, src}));
    if (signs.size && !piece) Promise.all([...signs].map(come)).then(() => (isStale = true, settle(null)));
  };

  const turn = (dir, to) => {
    if (to >= 0 && to < count) turnTo(to);
    else post({type: "edge", dir});
  };

  // --- Marks and the selection

  const paint = (list) => {
    for (const name of names) CSS.highlights.delete(name);
    const length = flat().text.length, groups = {};
    marks = list.filter(({start, end}) => 0 <= start && start < end && end <= length);
    for (const mark of marks) {
      mark.range = rangeOf(mark.start, mark.end);
      for (const group of mark.note ? [mark.colour, "note"] : [mark.colour]) (groups[group] ??= []).push(mark.range);
    }
    names = Object.keys(groups).map((group) => `qvl-hl-${group}`);
    Object.values(groups).forEach((ranges, i) => CSS.highlights.set(names[i], new Highlight(...ranges)));
  };

  // The shortest: a phrase within a marked paragraph has a note of its own.
  const markAt = (x, y) => marks.filter(({range}) => [...range.getClientRects()].some(
      (box) => x >= box.left - 2 && x <= box.right + 2 && y >= box.top - 2 && y <= box.bottom + 2))
      .sort((a, b) => a.end - a.start - (b.end - b.start))[0];

  const selected = () => {
    const selection = getSelection();
    return selection.rangeCount && !selection.isCollapsed ? selection.getRangeAt(0) : null;
  };

  // Without how its words are read, which stands beside them in Japanese, and where they may be parted: no search would
  // find them.
  const quotedText = () => {
    root.setAttribute("qvl-quoting", "");
    const text = getSelection().toString().replaceAll("\u00AD", "");
    root.removeAttribute("qvl-quoting");
    return text;
  };

  // The engine would copy the look of the page, too: light letters, which nobody can read on white paper.
  document.addEventListener("copy", (event) => {
    const text = quotedText();
    if (!text) return;
    event.clipboardData.setData("text/plain", text);
    event.preventDefault();
  });

  const isBehindBreak = (node) => node.previousSibling
      ? node.previousSibling.localName === "br" : node !== (body ?? root) && isBehindBreak(node.parentNode);

  // What stands on the page, from where a link led, for who listens to it. No two lines become one word.
  const spoken = () => {
    const {text, nodes, starts} = flat(), from = Math.max(topOf(page), reached), to = topOf(page + 1);
    let said = "", before;
    for (let i = from < to ? placeOf(from)[0] : nodes.length; starts[i] < to; ++i) {
      let around = nodes[i].parentElement;
      if (isHidden(around) || around.closest("rt, rp")) continue;
      while (getComputedStyle(around).display === "inline") around = around.parentElement;
      const isNew = around !== before || isBehindBreak(nodes[i]);
      said += (isNew ? " " : "") + text.slice(Math.max(starts[i], from), Math.min(starts[i + 1] ?? to, to));
      before = around;
    }
    const pictures = [...document.querySelectorAll("img[alt]")].filter((picture) => isOnPage(picture));
    return said.trim() || pictures.map(({alt}) => alt).join(" ");
  };

  const selection = () => {
    const range = selected();
    if (!range) return null;
    const start = charactersBefore(range.startContainer, range.startOffset);
    const end = charactersBefore(range.endContainer, range.endOffset);
    return start < end ? {start, end, text: quotedText(), anchor: anchorAt(start)} : null;
  };

  const reportSelection = () => {
    const range = selected(), isBlank = !range || !getSelection().toString().trim();
    if (isBlank && !hasSelection) return;
    const boxes = isBlank ? [] : [...range.getClientRects()].filter(
        (box) => box.right > 0 && box.bottom > 0 && box.left < innerWidth && box.top < innerHeight);  // on this page
    hasSelection = boxes.length > 0;
    const x = Math.min(...boxes.map((box) => box.left)), y = Math.min(...boxes.map((box) => box.top));
    const w = Math.max(...boxes.map((box) => box.right)) - x, h = Math.max(...boxes.map((box) => box.bottom)) - y;
    post({type: "selection", box: boxes.length ? {x, y, w, h} : null});
  };
  // The selection is complete two frames after the mouse button, or the key.
  const selectionEnded = () => requestAnimationFrame(() => requestAnimationFrame(reportSelection));

  window.qvl = {
    setup: (document, given, target, about = chapter) => {
      number = document, chapter = about;
      Object.assign(options, given);
      try {
        settle(target, () => post({type: "loaded"}));
      } catch (error) {  // whatever a book has that nobody thought of, the reader can go on beside it
        console.error(error);
        post({type: "failed"});
      }
    },
    restyle: (given) => {
      Object.assign(options, given);
      isStale = true;
      settle(null);
    },
    go: (target) => settle(target),
    next: () => turn("next", page + 1),
    prev: () => turn("prev", page - 1),
    text: () => flat().text,
    spoken,
    paint,
    selection,
    quoted: quotedText,
    clearSelection: () => getSelection().removeAllRanges(),
  };

  // --- What the reader does

  addEventListener("resize", () => {
    if (number !== undefined && (innerWidth !== width || innerHeight !== height)) settle(null);
  });

  // The engine scrolls to what gets the focus, and with a selection that is drawn past the edge.
  addEventListener("scroll", () => {
    const [x, y] = flow.scrollOf(page);
    if (width && (Math.abs(scrollX - x) > 1 || Math.abs(scrollY - y) > 1)) show(page);
  });
  addEventListener("focusin", ({target}) => {
    if (width && target.getClientRects().length && !isOnPage(target)) turnTo(pageOfElement(target));
  });
  // Else the engine gives it the focus again with the window, and its page would come back, too.
  addEventListener("blur", () => document.activeElement?.blur());

  // Tab goes over the links of this page, and then leaves it.
  addEventListener("keydown", (event) => {
    if (event.key !== "Tab" || event.ctrlKey || event.altKey) return;
    event.preventDefault();
    const links = [...document.querySelectorAll("a[*|href]")].filter((link) => isOnPage(link));
    const at = links.indexOf(document.activeElement);
    for (const link of event.shiftKey ? links.slice(0, Math.max(at, 0)).reverse() : links.slice(at + 1)) {
      link.focus({preventScroll: true});
      if (document.activeElement === link) return;  // an invisible one takes no focus
    }
    post({type: "leave", dir: event.shiftKey ? "prev" : "next"});
  }, true);

  const follow = (link) => {
    const url = new URL(link.href.baseVal ?? link.href, document.baseURI);
    if (url.protocol !== location.protocol) return post({type: "link", address: url.href});
    post({type: "link", path: decodeURIComponent(url.pathname).replace(/^\/+/, ""),
          fragment: decodeURIComponent(url.hash.slice(1))});
  };

  const zoneOf = ({clientX: x}) => x < 0.3 * innerWidth ? "left" : x > 0.7 * innerWidth ? "right" : "center";
  addEventListener("click", (event) => {
    const link = event.target.closest("a, area");
    if (link?.href) {
      event.preventDefault();
      const pageWidth = Math.min(innerWidth, 608 * options.scale + 2 * options.mx);
      const area = [...link.getClientRects()].reduce((sum, box) => sum + box.width * box.height, 0);
      // A larger one wraps a whole page.
      if (area < 0.5 * pageWidth * innerHeight) return follow(link);
    }
    // A click moves a little, too, and the engine selects the letter that it has passed.
    const isStill = pressed && Math.hypot(event.clientX - pressed.clientX, event.clientY - pressed.clientY) <= 5;
    if (isStill) getSelection().collapse(getSelection().anchorNode, getSelection().anchorOffset);
    if (selected() || hadSelection) return;
    const mark = markAt(event.clientX, event.clientY);
    if (mark) return post({type: "mark", id: mark.id});
    tapped ??= page;
    post({type: "tap", zone: zoneOf(event)});
  }, true);

  // Where the character starts whose part of its line is at this point; null: there is none.
  const letterAt = ({clientX: x, clientY: y}) => {
    const range = document.caretRangeFromPoint(x, y), node = range?.startContainer, caret = range?.startOffset;
    if (!node?.data) return null;
    const line = parseFloat(getComputedStyle(node.parentElement).lineHeight) || 0;
    const isWithin = (at, from, to, size) => Math.abs(at - (from + to) / 2) <= Math.max(to - from, size) / 2;
    for (const offset of [caret - 1, caret].filter((offset) => offset >= 0 && offset < node.length)) {
      range.setStart(node, offset);
      range.setEnd(node, offset + 1);
      const isHit = ({left, right, top, bottom}) => isWithin(x, left, right, flow.isVertical ? line : 0) &&
          isWithin(y, top, bottom, flow.isVertical ? 0 : line);
      if ([...range.getClientRects()].some(isHit)) return [node, offset];
    }
    return null;
  };
  const selectWord = (letter) => {
    getSelection().collapse(...letter);
    getSelection().modify("move", "forward", "word");
    getSelection().modify("extend", "backward", "word");
  };

  // A click beside the selected text only ends the selection. A double click on a word selects it, though its first one
  // has turned the page, or hidden the controls; beside the text it turns two.
  let tapped = null;  // the page that the first of several quick clicks met
  let pressed = null;  // where a single click of the mouse has begun
  addEventListener("mousedown", (event) => {
    hadSelection = hasSelection;
    pressed = event.detail === 1 && !event.shiftKey && !isFinger ? event : null;
    if (event.detail < 2 || isFinger) tapped = null;
    if (tapped === null) return;
    const now = page;
    show(tapped);
    const letter = letterAt(event);
    if (letter && page === now) {  // the engine selects it
      if (zoneOf(event) === "center") post({type: "tap", zone: "center"});
      return void (tapped = null);
    }
    event.preventDefault();
    if (!letter) return show(now);
    turnTo(page);
    selectWord(letter);
  }, true);

  // A long press selects a word. The engine shows no handles, so the finger that goes on from there selects more.
  let touched = null, heldWord = null, isFinger = false;
  const selectTo = ({clientX, clientY}) => {
    const caret = document.caretRangeFromPoint(clientX, clientY);
    if (!caret) return;
    const {startContainer: node, startOffset: offset} = caret, side = heldWord.comparePoint(node, offset);
    const start = [heldWord.startContainer, heldWord.startOffset], end = [heldWord.endContainer, heldWord.endOffset];
    if (!side) return getSelection().setBaseAndExtent(...start, ...end);
    getSelection().setBaseAndExtent(...(side > 0 ? start : end), node, offset);
    getSelection().modify("extend", side > 0 ? "forward" : "backward", "word");
  };
  addEventListener("pointerdown", ({pointerType}) => {
    isFinger = pointerType === "touch";
  }, true);
  addEventListener("touchstart", ({touches}) => {
    touched = touches.length === 1 ? touches[0] : null;
    heldWord = null;
  }, {passive: true});
  addEventListener("touchmove", (event) => {
    const {touches} = event;
    if (heldWord) selectTo(touches[0]);
    // Else the engine takes a swipe for a scroll that glides on, and the next tap or long press only for its end.
    if (touches.length === 1 && visualViewport.scale === 1) event.preventDefault();
  }, {passive: false});
  // On a blank the engine selects nothing: the word behind it is meant.
  addEventListener("contextmenu", (event) => {
    const letter = touched && !selected() && letterAt(event);
    if (!letter) return;
    event.preventDefault();
    selectWord(letter);
  });
  addEventListener("touchend", ({changedTouches: [now]}) => {
    const dx = touched && now ? now.clientX - touched.clientX : 0, dy = dx && now.clientY - touched.clientY;
    touched = null;
    if (Math.abs(dx) > 40 && Math.abs(dx) > 1.5 * Math.abs(dy)) post({type: "swipe", dir: dx < 0 ? "next" : "prev"});
  }, {passive: true});

  // A passage may go on over the page, which turns when the mouse that selects it rests below the last line. No timer
  // runs in a book.
  let below = null;  // since when it is there
  const rest = (since) => requestAnimationFrame((now) => {
    if (below !== since) return;
    if (now - since < 700) rest(since);
    else if (page + 1 < count && selected()) turnTo(page + 1);
  });
  addEventListener("mousemove", ({buttons, clientY, timeStamp}) => {
    const isBelow = buttons === 1 && !piece && !flow.isVertical && clientY > height - options.my / 2;
    if (isBelow && below === null) rest(below = timeStamp);
    if (!isBelow) below = null;
  });
  addEventListener("mouseup", () => void (below = null));

  // A comic's page would hang on the mouse, and the keys wait until it is let go somewhere.
  addEventListener("dragstart", (event) => selected() || event.preventDefault());

  addEventListener("mouseup", selectionEnded);
  addEventListener("keyup", selectionEnded);
  document.addEventListener("selectionchange", () => {
    if (touched && selected()) heldWord = selected().cloneRange(), touched = null;  // this finger turns no page
    // No mouse button ends what a finger selects.
    if (selected() ? isFinger : hasSelection) reportSelection();
  });
})();
