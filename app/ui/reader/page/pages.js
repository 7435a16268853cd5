// Pages, one column each. They lie beside each other as the letters of a line do: to the right, to the left, or, in
// vertical text, below each other. Only this room knows which. For the others, a line runs `along` a page, and lines
// follow each other `across` it: both name the side of a box, "width" or "height".
const pages = (() => {
  let mode = "horizontal-tb", direction = "ltr", isVertical = false, isGuessed = false;
  let width = 0, height = 0;  // of the window, at the last layout
  let now = 0, count = 1;

  const step = () => isVertical ? height : width;
  const along = () => isVertical ? "height" : "width";
  const within = (number) => Math.min(Math.max(number, 0), count - 1) || 0;
  const scrollOf = (page) => {
    const way = (direction === "rtl" ? -1 : 1) * page * step();
    return isVertical ? [0, way] : [way, 0];
  };
  const startOf = ({left, right, top, bottom}) => {
    const [from, to, scrolled] = isVertical ? [top, bottom, scrollY] : [left, right, scrollX];
    return direction === "rtl" ? step() - to - scrolled : from + scrolled;
  };
  const at = (box) => piece.found ? now : within(Math.floor(startOf(box) / step()));

  // A character without a box, as in hidden text, counts as the next one that has a box. Infinity: there is none.
  const of = (index) => {
    const {all, starts} = text;
    while (index < all.length) {
      const box = text.range(index, index + 1).getClientRects()[0];
      if (box) return at(box);
      index = all[index] === " " ? index + 1 : starts[text.placeOf(index)[0] + 1] ?? all.length;
    }
    return Infinity;
  };
  const topOf = (page) => first(text.all.length, (index) => of(index) >= page);

  // The first character that can be read on a page; null: it has no text.
  const textOn = (page) => {
    const start = topOf(page), index = text.all[start] === " " ? start + 1 : start;
    return of(index) === page ? index : null;
  };

  const holds = (element, page = now) => [...element.getClientRects()].some((box) => at(box) === page);
  const isSeen = (element) => element.matches(drawn) || getComputedStyle(element).borderStyle !== "none" ||
      hasGround(element);
  const hasText = (node, page) => {  // a float's text may stand behind what follows it
    const range = document.createRange(), start = node.data.search(/\S/);
    if (start < 0) return false;
    range.setStart(node, start);
    range.setEnd(node, node.data.trimEnd().length);  // blank lines may have a column of their own
    return holds(range, page);
  };
  const isEmpty = (page) => textOn(page) === null && !text.nodes.some((node) => hasText(node, page)) &&
      ![...body?.querySelectorAll("*") ?? []].some((element) => holds(element, page) && isSeen(element));

  // General tools write Arabic and Hebrew without a word about their direction.
  const isWrittenLeftwards = () => {
    const letters = text.all.slice(0, 5000).match(/\p{L}/gu) ?? [];
    const leftwards = letters.filter((letter) => /[\u0590-\u08FF\uFB1D-\uFDFF\uFE70-\uFEFF]/.test(letter));
    return leftwards.length > letters.length / 2;
  };

  return {
    get now() { return now; },
    get count() { return count; },
    get width() { return width; },
    get height() { return height; },
    get mode() { return mode; },
    get direction() { return direction; },
    get isGuessed() { return isGuessed; },
    get along() { return along(); },
    get across() { return isVertical ? "width" : "height"; },
    at, of, topOf, textOn, holds,

    // The writing mode may be that of an element around all of the text.
    findFlow: () => {
      let around = body ?? root;
      direction = getComputedStyle(around).direction;
      isGuessed = direction === "ltr" && !root.dir && !body?.dir && isWrittenLeftwards();
      if (isGuessed) direction = "rtl";
      const hasNoText = ({childNodes}) => [...childNodes].every((node) => !(node instanceof Text && node.data.trim()));
      while (around.childElementCount === 1 && hasNoText(around)) around = around.firstElementChild;
      mode = getComputedStyle(around).writingMode;
      isVertical = mode !== "horizontal-tb";
    },

    hasOtherSize: () => innerWidth !== width || innerHeight !== height,
    measure: () => void (width = innerWidth, height = innerHeight),

    // Lines of some 75 letters are read best. What a wide window has beyond that becomes margin, in whole pixels.
    margins: () => {
      const {scale, mx, my} = options, side = Math.max(mx, Math.floor((width - 608 * scale) / 2));
      const [line, lines] = [width - 2 * side, height - 2 * my];
      return isVertical ? {side, gap: 2 * my, column: lines, depth: line}
                        : {side, gap: 2 * side, column: line, depth: lines};
    },

    countAll: () => {
      root.style.setProperty(along(), `${step()}px`, "important");  // or it is as long as with the letters before
      const {scrollWidth, scrollHeight} = document.scrollingElement ?? root;
      count = Math.max(1, Math.ceil(((isVertical ? scrollHeight : scrollWidth) - 2) / step()));
      while (count > 1 && isEmpty(count - 1)) --count;  // nobody turns to what an empty paragraph leaves at the end
      // The last column ends before its page does; the window scrolls to whole pages only.
      root.style.setProperty(along(), `${count * step()}px`, "important");
    },
    setCount: (parts) => void (count = parts),

    show: (to) => {
      now = within(to);
      piece.found ? piece.showPart() : scrollTo(...scrollOf(now));
    },
    // The engine scrolls by itself.
    isLeft: () => {
      const [x, y] = scrollOf(now);
      return Math.abs(scrollX - x) > 1 || Math.abs(scrollY - y) > 1;
    },

    // An empty element, as the anchor before a heading, belongs to what follows it, which may begin on the next page.
    ofElement: (element) => {
      const box = element.getClientRects()[0];
      if (box && (element.textContent.trim() || element.matches(drawn))) return at(box);
      const isBehind = (other) => element.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING;
      const picture = [...document.querySelectorAll(drawn)].find(isBehind)?.getClientRects()[0];
      const next = Math.min(of(text.before(element, 0)), picture ? at(picture) : Infinity);
      return next === Infinity && box ? at(box) : next;
    },

    // Does a box, or one of its columns, run over the end of its page?
    runsOver: (element) => [...element.getClientRects()].some(
        (box) => startOf(box) % step() + box[along()] > step() - pages.margins().gap / 2 + 1),

    // A letter fills its line, and the mouse is often above or below it.
    isAtLetter: ({clientX: x, clientY: y}, {left, right, top, bottom}, line) => {
      const isWithin = (at, from, to, size) => Math.abs(at - (from + to) / 2) <= Math.max(to - from, size) / 2;
      return isWithin(x, left, right, isVertical ? line : 0) && isWithin(y, top, bottom, isVertical ? 0 : line);
    },
    isBelow: ({clientY}) => !piece.found && !isVertical && clientY > height - options.my / 2,
  };
})();
