// What the reader does on the page, with the keys, the mouse or a finger.
const hand = (() => {
  // The engine scrolls to what gets the focus, and with a selection that is drawn past the edge.
  addEventListener("scroll", () => {
    if (pages.width && pages.isLeft()) pages.show(pages.now);
  });
  addEventListener("focusin", ({target}) => {
    if (pages.width && target.getClientRects().length && !pages.holds(target)) place.turnTo(pages.ofElement(target));
  });
  // Else the engine gives it the focus again with the window, and its page would come back, too.
  addEventListener("blur", () => document.activeElement?.blur());

  // Tab goes over the links of this page, and then leaves it: at once for what can be done with selected text.
  addEventListener("keydown", (event) => {
    if (event.key !== "Tab" || event.ctrlKey || event.altKey) return;
    event.preventDefault();
    const isForSelection = marks.isReported && !event.shiftKey;
    const links = isForSelection ? [] : [...document.querySelectorAll("a[*|href]")].filter((link) => pages.holds(link));
    const at = links.indexOf(document.activeElement);
    for (const link of event.shiftKey ? links.slice(0, Math.max(at, 0)).reverse() : links.slice(at + 1)) {
      link.focus({preventScroll: true});
      if (document.activeElement === link) return;  // an invisible one takes no focus
    }
    post({type: "leave", dir: event.shiftKey ? "prev" : "next"});
  }, true);

  const decoded = (part) => part.replace(/(%[\da-f]{2})+/gi, (bytes) => {
    try {
      return decodeURIComponent(bytes);
    } catch {  // a name may have such a sign itself
      return bytes;
    }
  });
  const follow = (link) => {
    const url = new URL(link.href.baseVal ?? link.href, document.baseURI);
    if (url.protocol !== location.protocol) return post({type: "link", address: url.href});
    post({type: "link", path: decoded(url.pathname).replace(/^\/+/, ""), fragment: decoded(url.hash.slice(1))});
  };

  const isWholePage = (link) => {  // such a one wraps all that stands there
    const pageWidth = Math.min(innerWidth, 608 * options.scale + 2 * options.mx);
    const area = [...link.getClientRects()].reduce((sum, box) => sum + box.width * box.height, 0);
    return area >= 0.5 * pageWidth * innerHeight;
  };
  // The number of a note is a few pixels wide: it is also hit beside it.
  const linkBeside = ({clientX: x, clientY: y}) => {
    const gap = (at, from, to) => Math.max(from - at, at - to, 0), least = 26;
    const near = [...document.links].flatMap((link) => [...link.getClientRects()].map((box) => {
      const {width, height} = box, dx = gap(x, box.left, box.right), dy = gap(y, box.top, box.bottom);
      const isHit = width > 1 && dx <= Math.max(least - width, 0) / 2 && dy <= Math.max(least - height, 0) / 2;
      return {link, far: isHit ? Math.hypot(dx, dy) : Infinity};
    }));
    return near.filter(({link, far}) => far < Infinity && !isWholePage(link)).sort((a, b) => a.far - b.far)[0]?.link;
  };

  let tapped = null;        // the page that the first of several quick clicks met
  let pressed = null;       // where a single click of the mouse has begun
  let hadSelection = false; // when it began
  let isFinger = false;

  const tap = ({clientX: x}, more) => post({type: "tap", at: x / innerWidth, ...more});
  addEventListener("click", (event) => {
    const link = event.target.closest("a, area");
    if (link?.href) {
      event.preventDefault();
      if (!isWholePage(link)) return follow(link);
    }
    // A click moves a little, too, and the engine selects the letter that it has passed.
    const isStill = pressed && Math.hypot(event.clientX - pressed.clientX, event.clientY - pressed.clientY) <= 5;
    if (isStill) getSelection().collapse(getSelection().anchorNode, getSelection().anchorOffset);
    if (marks.selected() || hadSelection) return;
    const beside = linkBeside(event);
    if (beside) return follow(beside);
    const mark = marks.at(event.clientX, event.clientY);
    if (mark) return post({type: "mark", id: mark.id});
    tapped ??= pages.now;
    tap(event);
  }, true);

  // Where the character starts whose part of its line is at this point; null: there is none.
  const letterAt = (event) => {
    const range = document.caretRangeFromPoint(event.clientX, event.clientY);
    const node = range?.startContainer, caret = range?.startOffset;
    if (!node?.data) return null;
    const line = parseFloat(getComputedStyle(node.parentElement).lineHeight) || 0;
    for (const offset of [caret - 1, caret].filter((offset) => offset >= 0 && offset < node.length)) {
      range.setStart(node, offset);
      range.setEnd(node, offset + 1);
      if ([...range.getClientRects()].some((box) => pages.isAtLetter(event, box, line))) return [node, offset];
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
  addEventListener("mousedown", (event) => {
    hadSelection = marks.isReported;
    pressed = event.detail === 1 && !event.shiftKey && !isFinger ? event : null;
    if (event.detail < 2 || isFinger) tapped = null;
    if (tapped === null) return;
    const {now} = pages;
    pages.show(tapped);
    const letter = letterAt(event);
    if (letter && pages.now === now) {  // the engine selects it
      tap(event, {again: true});  // the controls come back
      return void (tapped = null);
    }
    event.preventDefault();
    if (!letter) return pages.show(now);
    place.turnTo(pages.now);
    selectWord(letter);
  }, true);

  // A long press selects a word. The engine shows no handles, so the finger that goes on from there selects more.
  let touched = null, heldWord = null;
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
    const letter = touched && !marks.selected() && letterAt(event);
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
    else if (pages.now + 1 < pages.count && marks.selected()) place.turnTo(pages.now + 1);
  });
  addEventListener("mousemove", (event) => {
    const isBelow = event.buttons === 1 && pages.isBelow(event);
    if (isBelow && below === null) rest(below = event.timeStamp);
    if (!isBelow) below = null;
  });
  addEventListener("mouseup", () => void (below = null));

  // A comic's page would hang on the mouse, and the keys wait until it is let go somewhere.
  addEventListener("dragstart", (event) => marks.selected() || event.preventDefault());

  // By keys a passage is selected sentence by sentence, beginning with the first one on the page: the next or the one
  // before, either alone or as more or less of the passage. Its last sentence is read out.
  const choose = (isForward, isPart) => {
    const {sentenceAfter: after, sentenceBefore: before} = text, top = pages.textOn(pages.now);
    const chosen = marks.isReported ? marks.selection() : null, now = chosen && before(chosen.end);
    if (!chosen && top === null) return post({type: "chosen", words: ""});
    let last;
    if (isForward) last = after(chosen ? chosen.end : top);
    else last = before(!chosen ? pages.topOf(pages.now + 1) : isPart && now ? now.start : chosen.start);
    if (chosen && isPart && !(last?.start >= chosen.start)) last = now;  // there is no more, or no less
    if (!last) return post({type: "edge", dir: isForward ? "next" : "prev", chooses: true});

    const select = (start, end) => {
      getSelection().removeAllRanges();
      getSelection().addRange(text.range(start, end));
    };
    select(last.start, last.end);
    const words = marks.quoted();
    if (chosen && isPart) select(chosen.start, last.end);
    const page = pages.of(last.start);
    if (page > pages.now || pages.of(last.end - 1) < pages.now) place.turnTo(page, 0, true);
    marks.report();
    post({type: "chosen", words});
  };

  // The selection is complete two frames after the mouse button, or the key.
  const selectionEnded = () => requestAnimationFrame(() => requestAnimationFrame(marks.report));
  addEventListener("mouseup", selectionEnded);
  addEventListener("keyup", selectionEnded);
  document.addEventListener("selectionchange", () => {
    if (touched && marks.selected()) heldWord = marks.selected().cloneRange(), touched = null;  // it turns no page
    // No mouse button ends what a finger selects.
    if (marks.selected() ? isFinger : marks.isReported) marks.report();
  });

  return {choose};
})();
