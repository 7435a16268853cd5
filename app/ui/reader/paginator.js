// Lays out a chapter as pages, one column each, and speaks with the reader's window. Runs beside the document, in a
// world of its own, and leaves the document as it is. Offsets count the characters of the flattened text: that of the
// document, with one blank for each run of white space.
(() => {
  if (window.qvl) return;

  const options = {bg: "#fff", fg: "#000", link: "#a00", scale: 1, themed: false, mx: 24, my: 32, hl: {}};
  let number;                // of this document; messages of an earlier one are not taken for its own
  let page = 0, count = 1;
  let top = null;            // the first character on the page; null: it has no text
  let wanted = null;         // where to go when the fonts are there; null: stay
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

  const flatten = (text, afterBlank) => (afterBlank ? text.replace(/^\s+/, "") : text).replace(/\s+/g, " ");

  let built;
  const flat = () => {
    if (built) return built;
    const nodes = [], starts = [], afterBlank = [], parts = [];
    const walker = document.createTreeWalker(document.body ?? document.documentElement,
                                             NodeFilter.SHOW_TEXT | NodeFilter.SHOW_CDATA_SECTION);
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
  const pageAt = (box) => within(Math.floor((box.left + scrollX) / innerWidth));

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

  // Without halves of a character at its ends, which no message can carry.
  const cut = (from, to) => flat().text.slice(Math.max(from, 0), to)
      .replace(/^[\uDC00-\uDFFF]/, "").replace(/[\uD800-\uDBFF]$/, "");

  const report = () => {
    const quote = top === null ? null
        : {before: cut(top - 40, top), highlight: cut(top, top + 60), after: cut(top + 60, top + 100)};
    post({type: "position", page, count, progression: page / count, quote});
  };

  const show = (to) => {
    page = within(to);
    scrollTo(page * innerWidth, 0);
  };

  const turnTo = (to) => {
    show(to);
    if (hasSelection) post({type: "selection", box: null});  // it stood on the page before
    hasSelection = false;
    top = topOf(page);
    if (flat().text[top] === " ") ++top;
    if (pageOf(top) !== page) top = null;
    report();
  };

  const style = document.createElement("style");
  (document.head ?? document.documentElement).append(style);
  // The engine draws marked letters twice, which makes them bold unless the second ones are transparent.
  const highlight = (name, look) => `::highlight(qvl-hl-${name}) { color: transparent; ${look}; }`;
  const sheet = () => {
    const {bg, fg, link, scale, themed, mx, my, hl} = options;
    // Lines of some 75 letters are read best. What a wide window has beyond that becomes margin, in whole pixels.
    const side = Math.max(mx, Math.floor((width - 608 * scale) / 2)), column = width - 2 * side;
    const tallest = height - 2 * my;
    return `
      :root { height: ${height}px !important; overflow: hidden !important; margin: 0 !important; padding: 0 !important;
        background: ${bg} !important; font-size: ${scale * 100}% !important; }
      body { margin: 0 !important; padding: ${my}px ${side}px !important; box-sizing: border-box !important;
        height: ${height}px !important; width: ${width}px !important; max-width: none !important;
        columns: ${column}px auto !important; column-gap: ${2 * side}px !important; column-fill: auto !important;
        overflow: visible !important; color: ${fg} !important; background: transparent !important;
        line-height: 1.5; overflow-wrap: break-word; }
      ${themed ? `body *:not(a) { color: inherit !important; background-color: transparent !important;
        border-color: currentColor; }` : ""}
      a, a * { color: ${link} !important; }
      img, svg, video, table { max-width: 100% !important; max-height: ${tallest}px !important;
        object-fit: contain; break-inside: avoid; }
      body * { max-width: 100% !important; }
      table { width: auto !important; table-layout: auto !important; }
      pre { white-space: pre-wrap !important; }
      ::selection { background: ${link}40; }
      ${Object.entries(hl).map(([name, colour]) => highlight(name, `background-color: ${colour}`)).join(" ")}
      ${highlight("note", `text-decoration: underline dotted ${fg} 1.5px`)}`;
  };

  // The reader's text size is that of the root. What a book sets in fixed units becomes a part of it, to follow it too.
  const words = {"xx-small": 9, "x-small": 10, small: 13, medium: 16, large: 18, "x-large": 24, "xx-large": 32};
  const units = {px: 1, pt: 4 / 3, pc: 16, in: 96, cm: 96 / 2.54, mm: 96 / 25.4};
  const loosen = (style) => {
    for (const name of ["font-size", "line-height"]) {
      const value = style.getPropertyValue(name), [, number, unit] = /^([\d.]+)([a-z]+)$/.exec(value) ?? [];
      const pixels = words[value] ?? number * units[unit];
      if (pixels) style.setProperty(name, `${pixels / 16}rem`, style.getPropertyPriority(name));
    }
  };
  const rulesOf = (sheet) => {
    try {
      return sheet.cssRules ?? [];
    } catch {  // it lies outside the book, so it was not loaded
      return [];
    }
  };
  const loosenAll = (sheet) => {
    for (const rule of rulesOf(sheet)) {
      if (rule.style) loosen(rule.style);
      loosenAll(rule.styleSheet ?? rule);
    }
  };

  // Negative side margins would push blocks out of their column, onto the next page.
  let isTame = false;
  const tame = () => {
    isTame = true;
    const negative = [];  // all are read first, or each change would lay out the document again
    for (const element of document.body?.querySelectorAll("*") ?? []) {
      const {marginLeft, marginRight} = getComputedStyle(element);
      if (parseFloat(marginLeft) < 0) negative.push([element, "margin-left"]);
      if (parseFloat(marginRight) < 0) negative.push([element, "margin-right"]);
    }
    for (const [element, side] of negative) element.style.setProperty(side, "0", "important");
  };

  const layOut = () => {
    if (!isStale && innerWidth === width && innerHeight === height) return;
    const root = document.documentElement;
    isStale = false;
    width = innerWidth, height = innerHeight;
    // Laid out anew and not changed from what stands, or the engine may break tables at other places than before. The
    // first time, the window has hidden it: nobody sees a document without pages, and the engine lays it out only once.
    root.style.setProperty("display", "none", "important");
    root.getBoundingClientRect();
    if (!isTame) {
      for (const sheet of document.styleSheets) loosenAll(sheet);
      for (const element of document.querySelectorAll("[style]")) loosen(element.style);
    }
    style.textContent = sheet();
    root.style.setProperty("width", `${width}px`, "important");
    root.style.removeProperty("display");
    if (!isTame) tame();
    count = Math.max(1, Math.ceil(((document.scrollingElement ?? root).scrollWidth - 2) / width));
    // The last column ends before its page does; the window scrolls to whole pages only.
    root.style.setProperty("width", `${count * width}px`, "important");
  };

  // --- Going places

  // The occurrence nearest to where the page with this progression begins.
  const find = ({before = "", highlight, after = ""}, progression) => {
    if (!highlight) return;
    const {text} = flat(), near = topOf(within(Math.floor(progression * count + 1e-6)));
    const lead = before + highlight;
    for (const [passage, start] of [[lead + after, before.length], [lead, before.length], [highlight, 0]]) {
      const from = Math.max(near - start, 0);
      const next = text.indexOf(passage, from), last = text.lastIndexOf(passage, from);
      if (next >= 0 || last >= 0)
        return (last < 0 || (next >= 0 && next - from < from - last) ? next : last) + start;
    }
  };

  const pageOfTarget = ({fragment, quote, end, progression = 0}) => {
    const element = fragment && (document.getElementById(fragment) ?? document.getElementsByName(fragment)[0]);
    if (element) {
      const box = element.getClientRects()[0];
      return box ? pageAt(box) : pageOf(charactersBefore(element, 0));
    }
    const found = quote ? find(quote, progression) : undefined;
    if (found !== undefined) return pageOf(found);
    return end ? count - 1 : Math.floor(progression * count + 1e-6);  // 15 / 22 * 22 is just under 15
  };

  const settle = (target, ended) => {
    wanted = target ?? wanted;
    if (isSettling) return;
    isSettling = true;
    if (!isTame) {  // only now does the engine know what fonts it needs
      layOut();
      isStale = document.fonts.status === "loading";
    }
    const settled = () => {
      isSettling = false;
      const to = wanted, progression = page / count;
      wanted = null;
      layOut();
      if (to) {
        turnTo(pageOfTarget(to));
      } else if (top === null) {
        turnTo(pageOfTarget({progression}));
      } else {  // the same character again, however often the window changes its size
        show(pageOf(top));
        report();
        if (hasSelection) reportSelection();
      }
      ended?.();
    };
    document.fonts.ready.then(settled, settled);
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

  const markAt = (x, y) => marks.find(({range}) => [...range.getClientRects()].some(
      (box) => x >= box.left - 2 && x <= box.right + 2 && y >= box.top - 2 && y <= box.bottom + 2));

  const selected = () => {
    const selection = getSelection();
    return selection.rangeCount && !selection.isCollapsed ? selection.getRangeAt(0) : null;
  };

  const selection = () => {
    const range = selected();
    if (!range) return null;
    const start = charactersBefore(range.startContainer, range.startOffset);
    const end = charactersBefore(range.endContainer, range.endOffset);
    return start < end ? {start, end, text: getSelection().toString()} : null;
  };

  const reportSelection = () => {
    const range = selected(), isBlank = !range || !getSelection().toString().trim();
    if (isBlank && !hasSelection) return;
    hasSelection = !isBlank;
    const box = isBlank ? null : range.getBoundingClientRect();
    post({type: "selection", box: box && {x: box.left, y: box.top, w: box.width, h: box.height}});
  };
  // The selection is complete two frames after the mouse button.
  const selectionEnded = () => requestAnimationFrame(() => requestAnimationFrame(reportSelection));

  window.qvl = {
    setup: (document, given, target) => {
      number = document;
      Object.assign(options, given);
      settle(target, () => post({type: "loaded"}));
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
    paint,
    selection,
    clearSelection: () => getSelection().removeAllRanges(),
  };

  // --- What the reader does

  addEventListener("resize", () => {
    if (number !== undefined && (innerWidth !== width || innerHeight !== height)) settle(null);
  });

  // The engine scrolls to what the Tab key reaches, and with a selection that is drawn past the edge.
  addEventListener("scroll", () => {
    if (width && (Math.abs(scrollX - page * width) > 1 || scrollY !== 0)) show(page);
  });
  addEventListener("focusin", ({target}) => {
    const boxes = [...target.getClientRects()];
    if (width && boxes.length && !boxes.some((box) => pageAt(box) === page)) turnTo(pageAt(boxes[0]));
  });
  // Else the engine gives it the focus again with the window, and its page would come back, too.
  addEventListener("blur", () => document.activeElement?.blur());

  const follow = (link) => {
    const url = new URL(link.href.baseVal ?? link.href, document.baseURI);
    if (url.protocol !== location.protocol) return post({type: "link", address: url.href});
    post({type: "link", path: decodeURIComponent(url.pathname).replace(/^\/+/, ""),
          fragment: decodeURIComponent(url.hash.slice(1))});
  };

  addEventListener("click", (event) => {
    const link = event.target.closest("a, area");
    if (link?.href) {
      event.preventDefault();
      const pageWidth = Math.min(innerWidth, 608 * options.scale + 2 * options.mx);
      const area = [...link.getClientRects()].reduce((sum, box) => sum + box.width * box.height, 0);
      // A larger one wraps a whole page.
      if (area < 0.5 * pageWidth * innerHeight) return follow(link);
    }
    if (selected() || hadSelection) return;
    const mark = markAt(event.clientX, event.clientY), x = event.clientX / innerWidth;
    if (mark) post({type: "mark", id: mark.id});
    else post({type: "tap", zone: x < 0.3 ? "left" : x > 0.7 ? "right" : "center"});
  }, true);

  // A click beside the selected text only ends the selection.
  addEventListener("mousedown", () => {
    hadSelection = hasSelection;
  }, true);

  let touched = null;
  addEventListener("touchstart", ({touches}) => {
    touched = touches.length === 1 ? touches[0] : null;
  }, {passive: true});
  addEventListener("touchend", ({changedTouches: [now]}) => {
    const dx = touched && now ? now.clientX - touched.clientX : 0, dy = dx && now.clientY - touched.clientY;
    touched = null;
    if (Math.abs(dx) > 40 && Math.abs(dx) > 1.5 * Math.abs(dy)) post({type: "swipe", dir: dx < 0 ? "next" : "prev"});
  }, {passive: true});

  addEventListener("mouseup", selectionEnded);
  addEventListener("keyup", (event) => {
    if (event.shiftKey || event.key === "Shift") selectionEnded();
  });
  document.addEventListener("selectionchange", () => {
    if (hasSelection && !selected()) reportSelection();
  });
})();
