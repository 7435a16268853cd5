// The look of the text: colours, letters and margins are the reader's, all else is the book's.
const look = (() => {
  // The reader's text size is that of the root. What a book sets in fixed units becomes a part of it, to follow it too.
  let rem = 1;  // of the usual one, without the reader's size

  // Engines that begin the look of a mark with that of its element also draw marked letters twice, which makes them bold
  // unless the second ones are transparent. Others draw them once.
  const displayOf = (part) => getComputedStyle(root, part).display;
  const areTwice = displayOf("::highlight(any)") === displayOf();
  const highlight = (name, look) => `::highlight(qvl-hl-${name}) { ${areTwice ? "color: transparent;" : ""} ${look}; }`;

  return {
    get rem() { return rem; },
    // Some books make the root smaller to count in tenths of it, and their text larger again.
    findRem: () => {
      const {all, nodes} = text, size = (element) => parseFloat(getComputedStyle(element).fontSize) / 16;
      const own = size(root), words = all && nodes[text.placeOf(all.length >> 1)[0]].parentElement;
      rem = own < 1 && words && size(words) > own ? own : 1;
    },

    marks: () => {
      const {fg, link, hl} = options, isVertical = pages.mode !== "horizontal-tb";
      // Beside vertical text, the engine draws the line at a wrong place or not at all.
      const note = isVertical ? `background-color: ${fg}30` : `text-decoration: underline dotted ${fg} 1.5px`;
      return `
        ::selection { background: ${link}40; }
        [qvl-aside] { visibility: hidden !important; }
        ${Object.entries(hl).map(([name, colour]) => highlight(name, `background-color: ${colour}`)).join(" ")}
        ${highlight("note", note)}
        svg ${highlight("note", "text-decoration: none")}  /* a line below the text of a drawing crashes the engine */`;
    },

    // The important rules of a layer win over those of the book, however it names its elements.
    text: () => {
      const {bg, fg, link, scale, themed, dark, whole, my} = options, {side, gap, column, depth} = pages.margins();
      const rows = ":is([qvl-parted], [qvl-parted] > *) > tr";
      return `
        @layer {
          :root, body { writing-mode: ${pages.mode} !important; direction: ${pages.direction} !important;
            display: block !important; position: static !important; float: none !important; zoom: 1 !important;
            margin: 0 !important; border: 0 !important; outline: 0 !important; box-shadow: none !important;
            width: ${pages.width}px !important; height: ${pages.height}px !important; min-width: 0 !important;
            min-height: 0 !important; max-width: none !important; max-height: none !important;
            transform: none !important; translate: none !important; rotate: none !important; scale: none !important;
            perspective: none !important; filter: none !important; clip-path: none !important;
            -webkit-mask: none !important; contain: none !important; content-visibility: visible !important;
            scroll-behavior: auto !important; scroll-snap-type: none !important; }
          :root::before, :root::after, body::before, body::after { content: none !important; }
          :root { overflow: hidden !important; padding: 0 !important; background: ${bg} !important;
            font-size: ${scale * rem * 100}% !important; }
          body { --qvl-margin: ${gap / 2}px; padding: ${my}px ${side}px !important; box-sizing: border-box !important;
            columns: var(--qvl-columns, ${column}px auto) !important; column-gap: ${gap}px !important;
            column-fill: auto !important; column-rule: none !important; overflow: visible !important;
            color: ${fg} !important; background: transparent !important; }
          /* With margins and padding, an element is as wide as there is room. In a table's cell, a picture would take
             its whole size then. */
          body *:not(math *, svg *) { max-inline-size: -webkit-fill-available !important;
            min-inline-size: auto !important; transform: none !important;
            translate: none !important; rotate: none !important; scale: none !important; column-span: none !important;
            contain: none !important; content-visibility: visible !important; }
          body :is(img, svg, video, object, iframe) { max-inline-size: var(--qvl-length, 100%) !important; }
          h1, h2, h3, h4, h5, h6 { break-after: avoid !important; break-inside: avoid !important; }
          dt { break-inside: avoid !important; }
          dt + dd { break-before: avoid !important; }
          /* An empty section, or the empty line of an anchor, would part two headings. */
          :is(h1, h2, h3, h4, h5, h6) + :empty { break-after: avoid !important; }
          :is(h1, h2, h3, h4, h5, h6) + * > :empty:first-child + * { break-before: avoid !important; }
          ${themed ? `:root { --qvl-letters: currentColor; --qvl-ground: transparent; }
          body *:not(:where(svg, svg *)) { color: inherit !important;
            background-color: var(--qvl-line, transparent) !important; }
          body *:not(:empty, svg *) { background-image: none !important; }  /* words on it were made for its colours */`
                   : ""}
          /* Many drawings are black ink on nothing. */
          ${dark ? "body img { color: #000 !important; background-color: #fff !important; }" : ""}
          :any-link, :any-link * { color: ${link} !important; }
          img, svg, video { --qvl-room: min(var(--qvl-depth, ${depth}px),
              ${depth}px - min(var(--qvl-around, 0px), ${depth / 2}px));
            max-block-size: var(--qvl-room) !important; }
          [qvl-strip] { display: block !important; inline-size: 100% !important; block-size: var(--qvl-room) !important;
            object-fit: cover !important; object-position: 50% var(--qvl-part) !important; }
          table { inline-size: auto !important; table-layout: auto !important; }
          table { break-inside: var(--qvl-break, ${whole ? "avoid" : "auto"}) !important; }
          table { clear: both !important; }  /* beside a float that runs over pages, it makes the engine crash */
          [qvl-narrowed] * { overflow-wrap: anywhere !important; }
          [qvl-narrowed] :is(div, p, pre, table) { inline-size: auto !important; }
          [qvl-narrowed] :is(td, th) { white-space: normal !important; padding-inline: 0.2em !important; }
          [qvl-parted], [qvl-parted] > *, ${rows} { display: var(--qvl-display) !important;
            break-inside: var(--qvl-break) !important; }
          [qvl-parted], ${rows} > * { ${pages.along}: var(--qvl-size) !important; box-sizing: border-box !important; }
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
    },
  };
})();
