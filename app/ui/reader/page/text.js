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

    // Without halves of a character at its ends, which no message can carry.
    cut: (from, to) => flat().all.slice(Math.max(from, 0), to)
        .replace(/^[\uDC00-\uDFFF]/, "").replace(/[\uD800-\uDBFF]$/, ""),
  };
})();
