// Sets MathML, which the engine shows as a flat row of signs. It is done by a style sheet and by attributes that tell
// the sheet what no selector can. At most a row is put around some elements, so the offsets of the text stay those of
// the book.
const formulas = (() => {
  const namespace = "http://www.w3.org/1998/Math/MathML";
  const all = (name) => [...document.getElementsByTagNameNS(namespace, name)];

  // Signs that grow with what they hold, as lines in a square of 10. Closing ones are their mirror images.
  const strokes = {"(": "M8 0Q-2 5 8 10", "[": "M9 .05H3V9.95H9", "{": "M9 0Q5 0 5 1V4Q5 5 1 5Q5 5 5 6V9Q5 10 9 10",
                   "|": "M5 0V10", "‖": "M3 0V10M7 0V10", "⟨": "M8 0L2 5L8 10", "⌊": "M3 0V9.95H9", "⌈": "M9 .05H3V10"};
  const opening = Object.keys(strokes), closing = [")", "]", "}", "|", "‖", "⟩", "⌋", "⌉"];
  const twins = {"\u2329": "⟨", "\u3008": "⟨", "\u232A": "⟩", "\u3009": "⟩", "∣": "|", "∥": "‖"};
  const drawing = (path, isMirrored) => `url("data:image/svg+xml,${encodeURIComponent(
      `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 10 10" preserveAspectRatio="none"><path d="${path}"
       transform="${isMirrored ? "matrix(-1 0 0 1 10 0)" : ""}" fill="none" stroke="black" stroke-width="1.2"
       vector-effect="non-scaling-stroke"/></svg>`)}")`;

  const shrunk = [90, 80, 70, 60, 50, 40, 30];  // percent
  const sheet = (spaces, counts) => `
    @namespace url(${namespace});
    /* Engines differ in what they do with formulas: hide what a tool has annotated, or set them by half. So all begin
       as plain text. */
    :where(*) { display: inline; font-size: inherit; line-height: inherit; text-transform: none; }
    /* White space between the elements means nothing. */
    * { word-spacing: -0.25em; }
    math { font-family: serif, "Noto Sans Math"; font-style: normal; text-indent: 0; direction: ltr;
      unicode-bidi: isolate; overflow-wrap: normal; hyphens: none; }
    math::after { content: "\\2060"; }  /* or the blank that follows would merge with the last one within */
    math[display=block] { display: block; margin-block: 0.6em; text-align: center; }
    mtext, ms { word-spacing: normal; }
    mi, [mathvariant*=italic] { font-style: italic; }
    [qvl=word], [mathvariant=normal], [mathvariant=bold] { font-style: normal; }
    [mathvariant*=bold] { font-weight: bold; }
    [qvl=word] { padding-inline: 0.1em; }
    [qvl=between] { padding-inline: 0.25em; }
    [qvl=comma] { padding-inline-end: 0.25em; }
    [qvl=large] { font-size: 140%; line-height: 1.2; padding-inline: 0.1em; }
    annotation, annotation-xml, maction > :not(:first-child) { display: none; }
    [qvl=drawn] { font-size: 0 !important; }  /* so a quote has it */
    mphantom { visibility: hidden; }
    menclose { border: 1px solid; padding: 0.1em; }
    ${spaces.map((width) => `mspace[width="${width}"] { padding-inline-start: ${width}; }`).join(" ")}

    msub, msup, msubsup, mmultiscripts, mfrac, msqrt, mroot, munder, mover, munderover, [qvl-open] mtable,
    *|td > math[display=block] { white-space: nowrap; }  /* or the cells beside it would leave it no room */
    :is(msub, msup, msubsup, mmultiscripts, munder, mover, munderover, mroot) > :not(:first-child) { font-size: 72%;
      line-height: 1; }
    :is(msub, msup, msubsup, munder, mover, munderover) > :not(:first-child) [qvl=between] { padding-inline: 0.05em; }
    msub > :nth-child(2) { vertical-align: -0.3em; }
    msup > :nth-child(2) { vertical-align: 0.6em; }
    msup > mfrac:nth-child(2) { vertical-align: 0.4em; }  /* which stands on its lower line */
    mmultiscripts { display: inline-flex; align-items: baseline; }
    mmultiscripts > :not(:first-child) { position: relative; top: 0.3em; }
    mmultiscripts > :nth-child(2n + 3), mmultiscripts > mprescripts ~ :nth-child(even) { top: -0.6em; }
    mmultiscripts > mprescripts ~ :nth-child(odd) { top: 0.3em; }
    mprescripts ~ * { order: -1; }
    msubsup { display: inline-grid; align-items: baseline; text-align: start; }
    msubsup > :not(:first-child) { grid-area: 1 / 2; position: relative; top: 0.4em; }
    msubsup > :nth-child(3) { top: -0.65em; }
    msubsup > :empty::before { content: "\\200B"; }  /* a line for numbers that stand before their letter */
    msup[qvl=tall] > :nth-child(2) { vertical-align: top; }
    msub[qvl=tall] > :nth-child(2) { vertical-align: bottom; }

    /* Blocks, as the engine takes twice as long for a flex box, and some books have thousands. */
    mfrac { display: inline-block; vertical-align: middle; margin-inline: 0.12em; text-align: center; font-size: 90%;
      line-height: 1.25; }
    mfrac > * { justify-content: center; padding-inline: 0.12em; }
    mfrac > :not(mtable) { display: block; }
    mfrac > :is(munder, mover, munderover, mmultiscripts, mroot) { display: flex; }
    mfrac > msubsup { display: grid; }
    mfrac > mtable { display: table; inline-size: 100%; box-sizing: border-box; }
    mfrac:not([linethickness^="0"]) > :first-child, mfrac[linethickness^="0."] > :first-child { border-bottom: 1px solid; }

    munder, mover, munderover { display: inline-flex; flex-direction: column; align-items: center; line-height: 1.1; }
    mover { flex-direction: column-reverse; baseline-source: last; }
    munderover { vertical-align: middle; }
    munderover > :nth-child(3) { order: -1; }
    :is(munder, mover, munderover) > [qvl=accent] { font-size: 100%; height: 0.25em; }
    :is(munder, mover, munderover) > [qvl=arrow] { height: 0.5em; line-height: 0.7; }
    :is(munder, mover, munderover) > [qvl=line] { align-self: stretch; font-size: 0; border-top: 1px solid; }

    msqrt { display: inline-block; }
    msqrt, mroot > :first-child { position: relative; margin-inline: 0.7em 0.1em;
      padding-inline: 0.1em; border-top: 1px solid; line-height: 1.15; }
    msqrt::after, mroot > :first-child::after { content: ""; position: absolute; inset: -1px 100% 0 -0.65em;
      background: currentColor; -webkit-mask: ${drawing("M0 6.2L2.5 5.3L5.5 10L10 0")} 0 0 / 100% 100%; }
    mfrac > msqrt::before { content: ""; position: absolute; inset: auto -0.1em -1px -0.7em; border-bottom: inherit; }
    mroot { display: inline-flex; flex-direction: row-reverse; align-items: baseline; }
    mroot > :nth-child(2) { align-self: start; margin-inline-end: -0.6em; font-size: 60%; }

    /* Else the engine draws the signs of roots and fences that stand alone in them at the top of the page. */
    mfrac, munder, mover, munderover, msubsup, mmultiscripts, mroot { position: relative; }

    mtable { display: inline-table; vertical-align: middle; line-height: 1.3; }
    [qvl=block] > mtable { margin-inline: auto; }
    math[qvl=block] { display: block; }
    math[qvl=block]::after { content: none; }
    mtr, mlabeledtr { display: table-row; }
    /* Some engines make a box of what is in a cell, and move it only so. */
    mtd { display: table-cell; padding: 0.1em 0.35em; text-align: -webkit-center; vertical-align: baseline; }
    [qvl=block] > mtable > * > mtd { padding-inline: 0.1em; }
    /* Only the cells of HTML can span columns of a table, and of rows that move on to the next page the engine tells
       wrong places. So a table with such cells, or one that can be broken, is a grid. */
    mtable[qvl-columns] { display: inline-grid; align-items: baseline; justify-content: center; }
    [qvl=block] > mtable[qvl-columns] { display: grid; width: fit-content; }
    [qvl-columns] > * { display: contents; }
    @supports (grid-template-columns: subgrid) {  /* engines that know it show no elements of formulas as contents */
      [qvl-columns] > * { display: grid; grid-column: 1 / -1; grid-template-columns: subgrid; align-items: inherit; }
    }
    [qvl-columns] > * > mtd { break-inside: avoid; }
    [qvl-columns] > * > :first-child { grid-column-start: 1; }
    ${counts.map((n) => `[qvl-columns="${n}"] { grid-template-columns: repeat(${n}, auto); }
      [qvl-span="${n}"] { grid-column-end: span ${n}; }`).join(" ")}
    mtd:empty { padding: 0 !important; }
    ${["left", "right"].map((side) => `[columnalign=${side}] > * > mtd:not([columnalign]),
      [columnalign=${side}] > mtd:not([columnalign]), mtd[columnalign=${side}] {
        text-align: -webkit-${side}; }`).join(" ")}

    [qvl-before]::before { content: attr(qvl-before); font-style: normal; }
    [qvl-after]::after { content: attr(qvl-after); }
    :is(mfrac, msqrt, mroot, munder, mover, munderover, msubsup, mtable, [qvl-open])[qvl-before] { position: relative;
      margin-inline-start: 1.2em; }
    :is(mfrac, msqrt, mroot, munder, mover, munderover, msubsup, mtable, [qvl-open])[qvl-before]::before {
      position: absolute; left: -1.1em; top: calc(50% - 0.6em); }
    [qvl-open] { display: inline-block; position: relative; padding-inline: 0.5em;
      --open: ${drawing("")}; --close: ${drawing("")}; }
    [qvl-open]::after { content: ""; position: absolute; inset: 0.1em 0; background: currentColor; pointer-events: none;
      -webkit-mask: var(--open) left / 0.5em 100% no-repeat, var(--close) right / 0.5em 100% no-repeat; }
    ${opening.map((sign, i) => `[qvl-open="${sign}"] { --open: ${drawing(strokes[sign])}; }
      [qvl-close="${closing[i]}"] { --close: ${drawing(strokes[sign], true)}; }`).join(" ")}
    ${shrunk.map((size) => `math[qvl-size="${size}"] { font-size: ${size}%; }`).join(" ")}`;

  const signOf = (text) => twins[text.trim()] ?? text.trim();
  const isRow = (element) => ["mrow", "mstyle", "mpadded"].includes(element.localName);
  const rows = "math, mrow, mstyle, mpadded, msqrt, mtd, menclose, mphantom";  // in others, each part has its place

  const kindOf = (operator) => {
    const sign = operator.textContent.trim(), before = operator.previousElementSibling;
    if (before && /^m(under|over)/.test(operator.parentNode.localName)) {
      if (/^[¯‾_―\u0304\u0305\u0332]$/.test(sign)) return "line";
      return /^[\^~˜ˆˇ˙¨´`˘\u0300-\u036F]$/.test(sign) ? "accent" : "arrow";
    }
    if (/^[∑∏∐∫∬∭∮⋀⋁⋂⋃⨁⨂]$/.test(sign)) return "large";
    if (/^[,;]$/.test(sign)) return "comma";
    if (/^\p{L}{2}/u.test(sign)) return "word";
    if (!/^[-\p{Sm}·:]+$/u.test(sign) || /^[|∂∇¬∞]$/.test(sign)) return;
    const isSign = /^[-+−±∓]$/.test(sign) && (!before || (before.localName === "mo" && !/[)\]}|!]/.test(before.textContent)));
    if (!isSign) return "between";
  };

  const enclose = (element, open, close) => {
    if ((open && !opening.includes(open)) || (close && !closing.includes(close)) || !(open || close)) return;
    element.setAttribute("qvl-open", open);
    element.setAttribute("qvl-close", close);
    let outer = element.parentNode;
    while (isRow(outer)) outer = outer.parentNode;
    if (/^msu[bp]$/.test(outer.localName)) outer.setAttribute("qvl", "tall");
  };
  const fencesOf = (fenced) => [signOf(fenced.getAttribute("open") ?? "("), signOf(fenced.getAttribute("close") ?? ")")];

  // The fences around something high, and what else stands between them, are as high as all that.
  const high = "mtable, mfrac, munderover";
  const stretch = (row, open, close) => {
    if ([open, close].some((end) => end && end.fence.parentNode !== row)) return;  // one bears an exponent
    const held = document.createRange(), around = document.createElementNS(namespace, "mrow");
    open ? held.setStartBefore(open.fence) : held.setStart(row, 0);
    close ? held.setEndAfter(close.fence) : held.setEnd(row, row.childNodes.length);
    if (![...row.querySelectorAll(high)].some((part) => held.intersectsNode(part))) return;
    held.surroundContents(around);
    enclose(around, open?.sign ?? "", close?.sign ?? "");
    for (const end of [open, close]) end?.fence.setAttribute("qvl", "drawn");
  };
  const stretchIn = (row) => {
    const fences = [...row.children].map((part) => {
      const fence = /^msu[bp]/.test(part.localName) ? part.firstElementChild : part;
      const sign = fence?.localName === "mo" ? signOf(fence.textContent) : "";
      return {fence, sign, opens: opening.includes(sign), closes: closing.includes(sign)};
    }).filter(({opens, closes}) => opens || closes);
    const open = [], [only, another] = fences;
    for (const end of fences) {
      const isLine = end.opens && end.closes;
      const partner = open.findLastIndex((other) => isLine ? other.sign === end.sign : !other.closes);
      if (end.closes && partner >= 0) stretch(row, open.splice(partner)[0], end);
      else if (end.opens) open.push(end);
    }
    if (!only || another) return;
    if (only.opens && only.fence === row.firstElementChild) stretch(row, only, null);  // as the brace before cases
    if (only.closes && only.fence === row.lastElementChild) stretch(row, null, only);
  };

  const spell = (fenced) => {
    if (!fenced.hasAttribute("qvl-open")) {
      const [open, close] = fencesOf(fenced);
      fenced.setAttribute("qvl-before", (fenced.getAttribute("qvl-before") ?? "") + open);
      fenced.setAttribute("qvl-after", close);
    }
    const separators = [...(fenced.getAttribute("separators") ?? ",").replace(/\s/g, "")];
    if (separators.length)
      [...fenced.children].slice(1).forEach(
          (child, i) => child.setAttribute("qvl-before", `${separators[i] ?? separators.at(-1)}\u2005`));
  };

  // Gives the numbers of columns that the sheet must know.
  const spanColumns = (table) => {
    const spanOf = (cell) => Math.min(Math.max(parseInt(cell.getAttribute("columnspan")) || 1, 1), 1000);
    const rows = [...table.children].map((row) => [...row.children]), wide = rows.flat().filter((cell) => spanOf(cell) > 1);
    if (!wide.length && table.parentNode.getAttribute("qvl") !== "block") return [];
    const columns = rows.reduce((most, row) => Math.max(most, row.reduce((sum, cell) => sum + spanOf(cell), 0)), 0);
    table.setAttribute("qvl-columns", columns);
    for (const cell of wide) cell.setAttribute("qvl-span", spanOf(cell));
    return [columns, ...wide.map(spanOf)];
  };

  return {
    // Once, before the document is laid out. Gives the style sheet.
    prepare: () => {
      if (!all("math").length) return "";
      for (const name of all("mi")) if (/\p{L}{2}/u.test(name.textContent)) name.setAttribute("qvl", "word");
      for (const operator of all("mo")) {
        const kind = kindOf(operator);
        if (kind) operator.setAttribute("qvl", kind);
      }
      new Set(all("mo").map(({parentNode}) => parentNode)).forEach((row) => row.matches(rows) && stretchIn(row));
      for (const fenced of all("mfenced")) if (fenced.querySelector(high)) enclose(fenced, ...fencesOf(fenced));
      for (const {parentNode: math} of all("mtable"))
        if (math.localName === "math" && math.childElementCount === 1) math.setAttribute("qvl", "block");
      all("mfenced").forEach(spell);
      const spaces = new Set(all("mspace").map((space) => space.getAttribute("width")));
      const counts = new Set(all("mtable").flatMap(spanColumns));
      return sheet([...spaces].filter((width) => /^[\d.]+(em|ex|px|pt)$/.test(width)), [...counts]);
    },

    // One that can't be broken would run into the next page.
    fitted: {
      of: "math",
      change: (math) => {
        if (math.textContent.length < 20 && !math.querySelector("mtable, mspace")) return;
        const {column, depth} = pages.margins();
        const parts = [math, ...math.children].flatMap((part) => [...part.getClientRects()]);
        const times = Math.max(...parts.map((box) => Math.max(box[pages.along] / column, box[pages.across] / depth)));
        return times > 1.02 && {"qvl-size": shrunk.find((size) => size * times <= 100) ?? shrunk.at(-1)};
      },
    },
  };
})();
