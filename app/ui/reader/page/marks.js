// The reader's marks, what is selected, and what is read aloud.
const marks = (() => {
  let painted = [], names = [];
  let isReported = false;  // that something is selected

  const selected = () => {
    const selection = getSelection();
    return selection.rangeCount && !selection.isCollapsed ? selection.getRangeAt(0) : null;
  };

  // A link of a few signs that a book or its tool calls one, or sets smaller than the words. The number of a page or
  // figure belongs to its sentence.
  const isNoteNumber = (link) => {
    if (link.matches('[*|type~="noteref"], [role~="doc-noteref"]')) return true;
    const said = link.textContent.trim(), size = (element) => parseFloat(getComputedStyle(element).fontSize);
    if (!said || said.length > 6 || /\p{L}{2}/u.test(said)) return false;
    let words = link.parentElement;  // among which it stands; a whole paragraph may be set in small letters
    while (isInline(words) && !/\p{L}{2}/u.test(words.textContent)) words = words.parentElement;
    return /^\[.*\]$/.test(said) || link.matches('[class*="note" i]') ||
        size([link, ...link.querySelectorAll("*")].at(-1)) < size(words);
  };

  // As the number of a note does in the list of them.
  const beginsLine = (node) => {
    const before = node.previousSibling;
    if (!before) return !isInline(node.parentElement) || beginsLine(node.parentElement);
    return before.localName === "br" || (!before.textContent.trim() && beginsLine(before));
  };

  // Without how its words are read, which stands beside them in Japanese, without the numbers of notes, and without
  // where words may be parted: no search would find them.
  const quoted = () => {
    const range = selected(), {commonAncestorContainer: around} = range ?? {};
    const aside = [...around?.querySelectorAll?.("rt, .ltx_note, a[*|href]") ?? []].filter((part) =>
        range.intersectsNode(part) && (part.matches("rt, .ltx_note") || (isNoteNumber(part) && !beginsLine(part))));
    const text = () => getSelection().toString().replaceAll("\u00AD", ""), whole = text();
    if (!aside.length) return whole;
    for (const part of aside) part.setAttribute("qvl-aside", "");
    const left = text(), signs = [];
    for (const part of aside) part.removeAttribute("qvl-aside");
    let at = 0;
    for (const sign of left) {
      if (!whole.startsWith(sign, at)) {  // something stood aside here
        at = whole.indexOf(sign, at);
        if (/[\s.,;:!?)]/.test(sign) && signs.at(-1) === " ") signs.pop();
      }
      signs.push(sign), at += sign.length;
    }
    return signs.join("");
  };

  // The engine would copy the look of the page, too: light letters, which nobody can read on white paper.
  document.addEventListener("copy", (event) => {
    const text = quoted();
    if (!text) return;
    event.clipboardData.setData("text/plain", text);
    event.preventDefault();
  });

  const isBehindBreak = (node) => node.previousSibling
      ? node.previousSibling.localName === "br" : node !== (body ?? root) && isBehindBreak(node.parentNode);

  return {
    selected, quoted,
    get isReported() { return isReported; },

    paint: (list) => {
      for (const name of names) CSS.highlights.delete(name);
      const length = text.all.length, groups = {};
      painted = list.filter(({start, end}) => 0 <= start && start < end && end <= length);
      for (const mark of painted) {
        mark.range = text.range(mark.start, mark.end);
        for (const group of mark.note ? [mark.colour, "note"] : [mark.colour]) (groups[group] ??= []).push(mark.range);
      }
      names = Object.keys(groups).map((group) => `qvl-hl-${group}`);
      Object.values(groups).forEach((ranges, i) => CSS.highlights.set(names[i], new Highlight(...ranges)));
    },

    // The shortest: a phrase within a marked paragraph has a note of its own.
    at: (x, y) => painted.filter(({range}) => [...range.getClientRects()].some(
        (box) => x >= box.left - 2 && x <= box.right + 2 && y >= box.top - 2 && y <= box.bottom + 2))
        .sort((a, b) => a.end - a.start - (b.end - b.start))[0],

    selection: () => {
      const range = selected();
      if (!range) return null;
      const start = text.before(range.startContainer, range.startOffset);
      const end = text.before(range.endContainer, range.endOffset);
      return start < end ? {start, end, text: quoted(), anchor: place.anchorAt(start)} : null;
    },

    report: () => {
      const range = selected(), isBlank = !range || !getSelection().toString().trim();
      const boxes = isBlank ? [] : [...range.getClientRects()].filter(
          (box) => box.right > 0 && box.bottom > 0 && box.left < innerWidth && box.top < innerHeight);  // on this page
      if (!boxes.length && !isReported) return;
      isReported = boxes.length > 0;
      const x = Math.min(...boxes.map((box) => box.left)), y = Math.min(...boxes.map((box) => box.top));
      const w = Math.max(...boxes.map((box) => box.right)) - x, h = Math.max(...boxes.map((box) => box.bottom)) - y;
      post({type: "selection", box: boxes.length ? {x, y, w, h} : null});
    },
    leavePage: () => {
      if (isReported) post({type: "selection", box: null});
      isReported = false;
    },

    // What stands on the page, from where a link led, for who listens to it. No two lines become one word.
    spoken: () => {
      const {all, nodes, starts} = text, {now} = pages;
      const from = Math.max(pages.topOf(now), place.reached), to = pages.topOf(now + 1);
      let said = "", before;
      for (let i = from < to ? text.placeOf(from)[0] : nodes.length; starts[i] < to; ++i) {
        const {parentElement: words} = nodes[i], around = blockAround(nodes[i]);
        if (isHidden(words) || words.closest("rt, rp")) continue;
        const isNew = around !== before || isBehindBreak(nodes[i]);
        said += (isNew ? " " : "") + all.slice(Math.max(starts[i], from), Math.min(starts[i + 1] ?? to, to));
        before = around;
      }
      const pictures = [...document.querySelectorAll("img[alt]")].filter((picture) => pages.holds(picture));
      return said.trim() || pictures.map(({alt}) => alt).join(" ");
    },
  };
})();
