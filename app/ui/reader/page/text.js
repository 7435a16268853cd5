// The flattened text: that of the document, with one blank for each run of white space. Offsets count its characters.
const text = (() => {
  const flatten = (text, afterBlank) => (afterBlank ? text.replace(/^\s+/, "") : text).replace(/[^\S ]\s*| \s+/g, " ");

  let built;  // once, as nothing changes the text of the document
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
    return built = {all: parts.join(""), nodes, starts, afterBlank};
  };

  // Where the character stands: the number of its text node, and the offset in it.
  const placeOf = (index) => {
    const {all, nodes, starts, afterBlank} = flat();
    const node = first(nodes.length, (i) => starts[i] > index) - 1, data = nodes[node].data;
    let left = index - starts[node];
    if ((starts[node + 1] ?? all.length) - starts[node] === data.length) return [node, left];
    for (let offset = 0, blank = afterBlank[node];; ++offset) {
      const isBlank = /\s/.test(data[offset]);
      if (isBlank && blank) continue;
      if (left-- === 0) return [node, offset];
      blank = isBlank;
    }
  };

  // A formula, an initial or what is hidden stands within its line, and so in the block around it.
  const blockOf = (node) => {
    const block = blockAround(node.parentElement.closest("math, rt, .ltx_note") ?? node);
    const {display, float} = getComputedStyle(block);
    const isWithin = /inline|none/.test(display) || (float !== "none" && block.textContent.trim().length < 4);
    return isWithin && block.parentElement ? blockOf(block) : block;
  };

  // The engine knows where sentences end in all languages, but for these signs that end none. See also pdf_text.cpp.
  const sentences = new Intl.Segmenter([], {granularity: "sentence"}), nothing = "\u00AD";
  const endsNone = RegExp([
    String.raw`(?<=(?<!\p{L})(?:(?!I)\p{Lu}|\p{Lu}[b-df-hj-np-tv-xz]{1,2}|[IVXL]{2,5})|^ ?I)\.(?=\s)`,  // J. R., Dr.
    String.raw`(?<=(?<!\p{L})\p{L})\.(?=\s\p{L}\.)|(?<=(?<![\p{N}.,])\p{Nd}{1,2})\.(?=\s)`,  // z. B., 3. Mai
    String.raw`[!?。！？](?=[\s"'\p{Pi}\p{Pf}\p{Pe}\p{Pd}]+[\p{Ll}と])`,  // “Why?” she asked
  ].join("|"), "gu");
  const bracket = /(?<=[。！？])[\p{Ps}\p{Pi}]/gu;  // it opens the next sentence, where the engine takes it for the last

  let looked = {start: 0, end: 0};  // at last: a block, which ends its last sentence, too
  const blockAt = (index) => {
    if (looked.start <= index && index < looked.end) return looked;
    const {all, nodes, starts} = flat(), at = placeOf(index)[0], block = blockOf(nodes[at]);
    let first = at, next = at + 1, words = "";
    while (first > 0 && blockOf(nodes[first - 1]) === block) --first;
    while (next < nodes.length && blockOf(nodes[next]) === block) ++next;
    for (let i = first; i < next; ++i) {
      const part = all.slice(starts[i], starts[i + 1]), {parentElement: around} = nodes[i];
      const isBeside = isHidden(around) || around.closest("rt, rp, sup, .ltx_note");  // as the number of a note
      words += isBeside ? nothing.repeat(part.length) : part;
    }
    const divided = sentences.segment(words.replace(endsNone, nothing).replace(bracket, "一"));
    return looked = {start: starts[first], end: starts[next] ?? all.length, divided};
  };
  const sentenceAt = (index) => {  // and where the blanks around it begin and end
    const block = blockAt(index), {segment, index: before} = block.divided.containing(index - block.start);
    const from = block.start + before, to = from + segment.length;
    const start = from + segment.search(/[^\s\u00AD]/), end = from + segment.trimEnd().length;
    return {from, to, start, end, hasWords: /[\p{L}\p{N}]/u.test(segment)};
  };

  return {
    get all() { return flat().all; },
    get nodes() { return flat().nodes; },
    get starts() { return flat().starts; },  // of the nodes
    placeOf,

    // How many characters stand before a boundary of a range.
    before: (container, offset) => {
      const {all, nodes, starts, afterBlank} = flat(), at = document.createRange();
      at.setStart(container, offset);
      const node = first(nodes.length, (i) => at.comparePoint(nodes[i], nodes[i].length) > 0);
      if (node === nodes.length) return all.length;
      const isWithin = nodes[node] === container;
      return starts[node] + (isWithin ? flatten(container.data.slice(0, offset), afterBlank[node]).length : 0);
    },

    range: (start, end) => {
      const {nodes} = flat(), range = document.createRange();
      const [from, offset] = placeOf(start), [to, last] = placeOf(end - 1);
      range.setStart(nodes[from], offset);
      range.setEnd(nodes[to], last + 1);
      return range;
    },

    // The first that ends behind a character, and the last that begins before it. Nothing: the chapter has no other.
    sentenceAfter: (index) => {
      for (let at; index < flat().all.length; index = at.to) {
        at = sentenceAt(index);
        if (at.hasWords && at.end > index) return at;
      }
    },
    sentenceBefore: (index) => {
      for (let at; index > 0; index = at.from) {
        at = sentenceAt(index - 1);
        if (at.hasWords && at.start < index) return at;
      }
    },

    // Without halves of a character at its ends, which no message can carry.
    cut: (from, to) => flat().all.slice(Math.max(from, 0), to)
        .replace(/^[\uDC00-\uDFFF]/, "").replace(/[\uD800-\uDBFF]$/, ""),
  };
})();
