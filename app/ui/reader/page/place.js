// Where the reader is in the chapter, and how they come to another place of it.
const place = (() => {
  let top = null;    // the first character on the page; null: it has no text
  let picture;       // the first one there, if it has no text
  let reached = 0;   // the offset of what the reader went to, as a link's end, while its page is shown

  const elementOf = (id) => document.getElementById(id) ?? document.getElementsByName(id)[0];

  // The last of the contents' anchors at or before a character; "": there is none. The first one counts from the top of
  // its page, and from that of the document when it is missing.
  let anchors;
  const anchorAt = (index) => {
    anchors ??= chapter.anchors.flatMap((id, i) => {
      const element = id && elementOf(id);
      return element ? {id, element, start: text.before(element, 0)} : id && i > 0 ? [] : {id, start: 0};
    }).sort((a, b) => a.start - b.start);
    const passed = anchors.slice(0, Math.max(first(anchors.length, (i) => anchors[i].start > index), 1));
    return passed.findLast(({element}) => !element || pages.ofElement(element) <= pages.now)?.id ?? "";
  };

  const report = (how = {}) => {
    const quote = top === null ? null
        : {before: text.cut(top - 40, top), highlight: text.cut(top, top + 60), after: text.cut(top + 60, top + 100)};
    const {now: page, count} = pages, at = Math.max(top ?? pages.topOf(page), reached), anchor = anchorAt(at);
    const isChapter = anchors.some(({start}) => Math.abs(start - at) <= 1);  // but for a blank
    const where = piece.found ? {page: 0, count: 1, progression: 0, picture: true}
                              : {page, count, progression: page / count};
    post({type: "position", ...where, quote, anchor,
          ...isChapter && {chapter: true}, ...how});
  };

  const turnTo = (to, aim = 0, isChosen = false) => {  // with the passage, of which the reader hears
    pages.show(to);
    reached = aim;
    if (document.activeElement && !pages.holds(document.activeElement)) document.activeElement.blur();
    if (!isChosen) marks.leavePage();
    top = pages.textOn(pages.now);
    picture = top === null ? [...document.querySelectorAll(drawn)].find((element) => pages.holds(element)) : undefined;
    report(isChosen ? {chosen: true} : {});
  };

  const pageAfter = (progression) => Math.floor(progression * pages.count + 1e-6);  // 15 / 22 * 22 is just under 15

  // The occurrence nearest to where the page with this progression begins.
  const find = ({before = "", highlight, after = ""}, progression) => {
    if (!highlight) return;
    const {all} = text, near = pages.topOf(Math.min(pageAfter(progression), pages.count - 1));
    // A stored place has lost the blanks at the ends of its parts.
    const join = (a, b) => a && b && all.includes(`${a} ${b}`) ? `${a} ${b}` : a + b;
    const lead = join(before, highlight), ahead = lead.length - highlight.length;
    for (const [passage, start] of [[join(lead, after), ahead], [lead, ahead], [highlight, 0]]) {
      const from = Math.max(near - start, 0);
      const next = all.indexOf(passage, from), last = all.lastIndexOf(passage, from);
      if (next >= 0 || last >= 0)
        return (last < 0 || (next >= 0 && next - from < from - last) ? next : last) + start;
    }
  };

  return {
    get reached() { return reached; },
    get isKnown() { return top !== null || Boolean(picture?.isConnected); },  // however often pages move
    anchorAt, turnTo,

    go: ({fragment, quote, end, progression = 0}) => {
      const element = fragment && elementOf(fragment);
      if (element) return turnTo(pages.ofElement(element), text.before(element, 0));
      const found = quote ? find(quote, progression) : undefined;
      if (found !== undefined) return turnTo(pages.of(found), found);
      turnTo(end ? pages.count - 1 : pageAfter(progression));
    },
    stay: () => {  // at the same character, or picture
      const aim = pages.of(reached);
      if (top !== null && reached > top && aim > pages.of(top) && aim < pages.count) top = reached;
      pages.show(top === null ? pages.ofElement(picture) : pages.of(top));
      report({again: true});
      if (marks.isReported) marks.report();
    },
    turn: (dir, to) => {
      if (to < 0 || to >= pages.count) return post({type: "edge", dir});
      turnTo(to);
      marks.report();  // what is selected may go on here
    },
  };
})();
