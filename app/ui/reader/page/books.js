// What books do that a page of columns, or the reader's own letters and colours, can't take, and what is changed of it.
// Each entry is a pass. It looks at elements, or at rules, and answers what changes, or nothing:
//   of: "ol, ul"                 which elements, by a selector; else all but the parts of drawings and formulas
//   says: /float/                of these only those for which a rule of the book, or their own style, says this
//   change: (element, look) =>   look is its computed style. The answer is {property: value}, or, where others change,
//                                [[element, {property: value}], …]. It wins over all that the book says. A name that
//                                begins with "qvl-" is an attribute, which look.js has a rule for
//   rule: (style, of) =>         in place of these three: asked for each rule of the book, with its selector, and for
//                                what an element has as its own style, with that element
//   when: () =>                  the pass is left out unless this holds
// `pages.margins()` has the room for text on a page: `column` along its lines, `depth` across them. `text` has offsets
// that tell what stands before what. A pass that looks at several elements together is one `of: "body"`, as breakPages.
// A pass does not see what others of its list change. There are three lists:
//   written                      before anything is laid out: lengths are in pixels, shares still percentages, and no
//                                element has a box. It costs least
//   laidOut                      with boxes, whenever the page or its letters have another size. What it changes is
//                                taken back before, and the chapter is laid out once more
//   fitted                       likewise, after what laidOut has changed
const books = (() => {
  const holders = ":is(img, svg, video, object, iframe)", headings = "h1, h2, h3, h4, h5, h6";
  const pictures = "body :is(img, svg:not(svg *))";
  const units = {px: 1, pt: 4 / 3, pc: 16, in: 96, cm: 96 / 2.54, mm: 96 / 25.4};
  const sizes = {"xx-small": 9, "x-small": 10, small: 13, medium: 16, large: 18, "x-large": 24, "xx-large": 32};
  const px = (look, name) => (parseFloat(look[name]) || 0) * (look[name].endsWith("%") ? pages.width / 100 : 1);
  const far = 48;  // pixels; more than lines hang or overlap

  // --- Colours

  const lightness = (colour) => colour.match(/[\d.]+/g).slice(0, 3).reduce((sum, part) => sum + Number(part), 0);
  const notLinked = ":not(:any-link, :any-link *, svg, svg *)";
  // White letters that lay on a picture stand on the page now, or on a ground that the book has drawn behind them.
  const isLost = (words) => {
    const light = lightness(getComputedStyle(words).color);
    let ground = words;
    while (ground !== body && !hasGround(ground)) ground = ground.parentElement;
    return light >= 510 && (ground === body || light - lightness(getComputedStyle(ground).backgroundColor) <= 255);
  };
  const isOnDarkPaper = () => [root, body].some(
      (page) => page && hasGround(page) && lightness(getComputedStyle(page).backgroundColor) < 510);

  // --- Pages

  const isBreak = (value) => /^(page|left|right|recto|verso|column)$/.test(value);
  // What nobody sees at the end of a page, as an anchor, a blank paragraph or a padding, would need one more if it is
  // full.
  const endAt = (node) => {
    const changes = [], seen = `${drawn}, hr, li, table`;
    while (node && !(node instanceof Element && node.matches(seen))) {
      const look = node instanceof Element && getComputedStyle(node);
      const isDrawn = look && (hasGround(node) || px(look, "borderBlockEndWidth") > 0);
      const holdsMore = node.textContent.trim() || (look && node.querySelector(seen));
      if (isDrawn) break;
      const hasRoom = holdsMore && look.display === "block";
      if (look) changes.push([node, {...!holdsMore && {display: "none"}, ...hasRoom && {"padding-block-end": "0"}}]);
      node = holdsMore ? node.lastChild : node.previousSibling;
    }
    return changes;
  };
  // What the book begins on a new page. To the engine a page here is a column, and it would leave an empty one where
  // nothing is to be seen since the last, as behind an anchor.
  const breakPages = () => {
    const breaking = passes.saying(/break-(before|after)/, "body *:not(table *)");
    if (!breaking.length) return [];
    const pictures = [...body.querySelectorAll("img, svg:not(svg *), video, audio, object, iframe")];
    const {nodes} = text, at = document.createRange(), isBehind = (node) => at.comparePoint(node, 0) > 0, places = [];
    for (const element of breaking) {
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
    return places.sort((a, b) => a.text + a.picture - b.text - b.picture).flatMap((place) => {
      const isNeeded = pictures.slice(last.picture, place.picture).some((picture) => !isHidden(picture)) ||
          nodes.slice(last.text, place.text).some(({data, parentElement}) => data.trim() && !isHidden(parentElement));
      if (!isNeeded) return [[place.element, {[place.name]: "auto"}]];
      last = place;
      const {previousSibling, lastChild} = place.element;
      const before = place.name === "break-before" ? previousSibling : lastChild ?? previousSibling;
      return [[place.element, {[place.name]: "column"}], ...endAt(before)];
    });
  };

  // --- Boxes

  const isSmall = ({width, height, maxWidth, maxHeight}) =>  // hidden from the eye only, for those who listen
      [width, height, maxWidth, maxHeight].some((size) => parseFloat(size) <= 1);
  const depthOf = (element) => [...element.getClientRects()].reduce((sum, box) => sum + box[pages.across], 0);

  // --- Pictures

  const marginsOf = (look) => ["Start", "End"].flatMap(
      (side) => [`marginBlock${side}`, `paddingBlock${side}`, `borderBlock${side}Width`])
      .reduce((sum, name) => sum + Math.max(px(look, name), 0), 0);
  const isWhole = (box, {breakInside, display, flexDirection}) => display.startsWith("inline-") ||
      ((display === "block" || (display === "flex" && flexDirection === "column")) &&
       (breakInside === "avoid" || box.localName === "figure"));
  const inLetters = (limit) => {  // a larger one may be that of the window, which can change
    const isOwn = limit.endsWith("px") && parseFloat(limit) < Math.min(pages.width, pages.height) / 2;
    return isOwn && `${parseFloat(limit) / 16 / look.rem}rem`;
  };

  // --- Headings

  // Where headings fill a page with their margins, as large letters let them, their text would begin on the next one.
  const fitHeadings = (body, {fontSize}) => {
    const letters = parseFloat(fontSize), room = pages.margins().depth - 3 * 1.5 * letters;  // for lines of that text
    const titles = [];  // of one or more headings, with the boxes that stand around one alone
    for (const heading of body.querySelectorAll(headings)) {
      const start = text.before(heading, 0), end = text.before(heading, heading.childNodes.length);
      if (!titles.length || text.all.slice(titles.at(-1).end, start).trim()) titles.push({boxes: [], depth: 0});
      const title = titles.at(-1);
      title.end = end, title.depth += depthOf(heading);
      for (let box = heading; box !== body; box = box.parentElement) {
        title.boxes.push(box), title.depth += marginsOf(getComputedStyle(box));
        if (box.parentElement.childElementCount > 1) break;
      }
    }
    const isTooLarge = ({depth, end}) => depth > room && depth < 2 * room && text.all.slice(end).trim();
    return titles.filter(isTooLarge).flatMap(({boxes, depth}) => boxes.map((box) => {
      const look = getComputedStyle(box), size = px(look, "fontSize"), changes = {};
      for (const name of ["margin-block-start", "margin-block-end", "padding-block-start", "padding-block-end"])
        changes[name] = `${px(look, name) * room / depth}px`;
      return [box, {...changes, "font-size": `${Math.min(size, Math.max(size * room / depth, letters))}px`}];
    }));
  };

  const written = [
    {  // Sets letters in fixed units.
      rule: (style) => {
        const changes = {};
        for (const name of ["font-size", "line-height"]) {
          const value = style.getPropertyValue(name), [, number, unit] = /^([\d.]+)([a-z]+)$/.exec(value) ?? [];
          const pixels = sizes[value] ?? number * units[unit];
          if (pixels) changes[name] = `${pixels / 16 / look.rem}rem`;
        }
        return changes;
      },
    },
    {  // Labels a drawing. Its words have its own measure, and would grow out of their boxes.
      of: "svg :is(text, text *, foreignObject *)",
      change: (label, {fontSize}) => ({"font-size": fontSize}),
    },
    {  // Makes a box as high as its own letters need, so that larger lines would lie over each other. That of a picture
       // stays as it is.
      rule: (style, of) => {
        const {across} = pages, others = `:is(${holders}, svg *, hr, table, table *, math *)`;
        const [, number = 0, unit = ""] = /^([\d.]+)([a-z%]+)$/.exec(style[across]) ?? [];
        const isLine = number < (unit.endsWith("em") ? 1 : 16), isLimited = style[`max-${across}`];
        if (!of || (isLine && !isLimited)) return;
        if (of instanceof Element ? of.matches(others) || of.querySelector(holders)
                                  : document.querySelector(`:is(${of})${others}, :is(${of}) ${holders}`)) return;
        return {...isLimited && {[`max-${across}`]: "none"},
                ...!isLine && {[`min-${across}`]: style[`min-${across}`] || style[across], [across]: "auto"}};
      },
    },
    {  // Lets something move. What does so while the pages are counted would end elsewhere.
      rule: ({cssText}) => /animation|transition/.test(cssText) &&
          {"transition-duration": "0s", "transition-delay": "0s", "animation-duration": "0s", "animation-delay": "0s"},
    },
    {  // Sets headings to the left, in a language that is written from there.
      when: () => pages.isGuessed,
      rule: ({textAlign}) => textAlign === "left" && {"text-align": "start"},
    },
    {  // Writes in white on a dark page, which is the reader's now.
      when: isOnDarkPaper,
      of: `body *${notLinked}`,
      change: (words) => isLost(words) && {color: "inherit"},
    },
    {  // Colours an initial, the first line, or what its style writes or draws before and behind the text.
      rule: ({color, backgroundColor: ground, content, height, width}, of) => {
        const isSign = /^(""|)$/.test(content) && [height, width].some((side) => {  // a line, or the dot of a list
          const [, number, unit] = /^([\d.]+)([a-z%]+)$/.exec(side) ?? [];
          return number * (units[unit] ?? 16) < 16;
        });
        return /:(first-l|before|after|marker)/.test(of) && {
          ...color && {color: `var(--qvl-letters, ${color})`},
          ...ground && {"background-color": `var(--qvl-${isSign ? "letters" : "ground"}, ${ground})`},
        };
      },
    },
    {  // Draws a line as a filled box.
      of: "body :is(hr, div:empty)",
      change: (line, look) => look.backgroundColor !== "rgba(0, 0, 0, 0)" && px(look, "blockSize") < 6 &&
          {"--qvl-line": "currentColor"},
    },
    {of: "body", change: breakPages},
    {  // Hides notes, for a reader that shows them beside the text.
      of: 'body :is(aside, div, section, p):is([*|type~="footnote"], [*|type~="footnotes"])',
      change: (note, {display}) => display === "none" && {display: "block"},
    },
    {  // Shows a note only while the mouse is over its number, as LaTeXML does. It comes below the line of that.
      of: ".ltx_note .ltx_note_content",
      change: (note) => [
        [note, {display: "block", position: "static", float: "left", clear: "both", "inline-size": "100%",
                "font-size": "0.9rem", "box-shadow": "none"}],
        [note.closest(".ltx_note"), {display: "inline"}],
        ...[...note.querySelectorAll(".ltx_tag_note")].map((again) => [again, {display: "none"}])],  // its number
    },
    {  // Has a block within an inline element, as a paragraph in a link. Once it is broken, the engine tells a wrong
       // place of it.
      of: ":is(a, abbr, b, big, cite, code, del, em, font, i, ins, object, q, s, small, span, strong, tt, u) > " +
          `:is(article, blockquote, div, dl, figure, ${headings}, ol, p, pre, section, table, ul)`,
      change: (block, {display}) => {
        const opened = [];
        for (let around = block.parentElement; display !== "inline" && isInline(around); around = around.parentElement)
          opened.push([around, {display: "block"}]);
        return opened;
      },
    },
    {  // Tells beside the words how they are read. The engine makes room for that above the first line of a paragraph,
       // and tells a wrong place of this line where it moves on to the next page, unless the room is there.
      of: "body ruby",
      change: (words) => {
        const block = blockAround(words), look = getComputedStyle(block);
        const size = px(look, "fontSize"), line = (px(look, "lineHeight") || size) / size;
        const room = Math.max(1.2 - line / 2, px(look, "paddingBlockStart") / size);
        return block !== body && [[block, {"padding-block-start": `${room}em`}]];
      },
    },
    {  // Has empty anchors behind a heading, which would part it from its text.
      of: `body :is(${headings})`,
      change: (heading) => {
        let last = heading;
        while (last !== body && !last.nextElementSibling) last = last.parentElement;
        const isAnchor = (element) => element?.matches("a, span, p, div") && !element.textContent.trim() &&
            !element.querySelector(":not(a, span)") && !isBreak(getComputedStyle(element).breakAfter);
        const anchors = [];
        for (let next = last; isAnchor(next = next.nextElementSibling);)
          anchors.push([next, {display: "block", "break-after": "avoid"}]);
        return anchors;
      },
    },
    {  // Lets the numbers of a list hang into the margin of the page, where they would be cut if that is narrower.
      of: "body :is(ol, ul)",
      change: (list, look) => {
        const item = list.querySelector(":scope > li"), looks = item ? [look, getComputedStyle(item)] : [];
        const {listStyleType: type, listStylePosition: position} = looks[1] ?? {};
        if (!item || type === "none" || position === "inside") return;
        const ems = (look, name) => px(look, name) / px(looks[0], "fontSize");
        const indent = looks.reduce(
            (sum, look) => sum + ems(look, "marginInlineStart") + ems(look, "paddingInlineStart"), 0);
        const last = list.localName === "ul" ? "•" : `${list.start + list.children.length - 1}`;
        const missing = 0.6 * ((/roman/.test(type) ? 3 : last.length) + 1) - indent;
        return missing > 0 && {"padding-inline-start":
            `calc(${ems(look, "paddingInlineStart")}em + max(0px, ${missing}em - var(--qvl-margin)))`};
      },
    },
    {  // Makes a logo or an ornament small. The page's limits for pictures would win over its own.
      of: pictures,
      change: (picture) => {
        const [{maxInlineSize: length, maxBlockSize: depth}, ...around] = piece.boxesOf(picture);  // it may fill one
        const lengths = [length.endsWith("%") ? length : inLetters(length),
                         ...around.map(({maxInlineSize}) => inLetters(maxInlineSize))].filter(Boolean);
        return {...lengths.length && {"--qvl-length": `min(100%, ${lengths})`},
                ...inLetters(depth) && {"--qvl-depth": inLetters(depth)}};
      },
    },
    {  // Names the height of a picture, which would keep it when it is made as narrow as the page, and get gaps around.
      of: pictures,
      change: (picture, {inlineSize: length, blockSize: across}) => {
        const {w, h} = piece.sizeOf(picture);
        const isLarge = length.endsWith("%") || [length, across].some((size) => parseFloat(size) > piece.sign);
        if (!(w > 0 && h > 0) || !/^(auto|[\d.]+px)$/.test(across) || !isLarge || strips.is(picture)) return;
        const ratio = pages.across === "width" ? h / w : w / h, sizes = [`var(--qvl-room) * ${ratio}`];
        if (length !== "auto") sizes.push(length);
        if (across !== "auto") sizes.push(`${parseFloat(across) * ratio}px`);
        return {"inline-size": `min(${sizes})`, "block-size": "auto"};
      },
    },
    {  // Has margins around a picture. It must leave room for them, or it moves on and leaves an empty page. The indent
       // of a paragraph would push it past the edge.
      of: "body :is(img, svg, video)",
      change: (picture) => {
        const changes = [], letters = px(getComputedStyle(root), "fontSize");
        let around = letters / 2;  // below the line that it stands on
        for (let box = picture; box !== body; box = box.parentElement) {
          const look = getComputedStyle(box);
          if (px(look, "textIndent") > 0 && !box.textContent.trim()) changes.push([box, {"text-indent": "0"}]);
          around += marginsOf(look);
        }
        return [...changes, [picture, {"--qvl-around": `${around / letters}rem`}]];
      },
    },
    {  // Moves text out of its column.
      says: /margin[^;]*(-[.\d]|var\()/,
      change: (element, look) => ({
        ...px(look, "marginInlineStart") < 0 && {"margin-inline-start": "0"},
        ...px(look, "marginInlineEnd") < 0 && {"margin-inline-end": "0"},
        ...px(look, "marginBlockStart") < -far && {"margin-block-start": "0"},
        ...px(look, "marginBlockEnd") < -far && {"margin-block-end": "0"},
      }),
    },
    {
      says: /text-indent: *(-|var|calc)/,
      of: "*",
      change: (element, look) => px(look, "textIndent") + px(look, "marginInlineStart") +
          px(look, "paddingInlineStart") < -pages.margins().side && {"text-indent": "0"},
    },
    {  // Lays text over other text, or over a picture.
      says: /(^|[; ])position:/,
      change: (element, look) => {
        if (look.position === "static" || isSmall(look)) return;
        const isMoved = ["left", "right", "top", "bottom"].some((side) => Math.abs(px(look, side)) > far);
        const isLaidOver = look.position !== "relative";
        if (isLaidOver && Math.min(px(look, "left"), px(look, "top")) < -999) return {display: "none"};
        if (!isLaidOver && !isMoved) return;
        const white = isLaidOver ? [element, ...element.querySelectorAll(notLinked)].filter(isLost) : [];
        // What is around it was made for what stood there without it, unless it is a ground for just these words.
        const around = element.parentElement;
        const isTooSmall = around !== body && (!hasGround(around) || around.querySelector("img, svg"));
        return [[element, {position: "static"}], ...white.map((words) => [words, {color: "inherit"}]),
                ...isTooSmall ? [[around, {"block-size": "auto", "min-block-size": "0"}]] : []];
      },
    },
    {  // Hides what does not fit into a box.
      says: /overflow(-[xy])?:/,
      change: (element, look) => look.overflow !== "visible" && !isSmall(look) && !element.matches(drawn) &&
          {overflow: "visible", "block-size": "auto", "min-block-size": "0", "max-block-size": "none"},
    },
    {  // Keeps long words in one piece, as an address in program code.
      rule: ({overflowWrap}) => overflowWrap === "normal" && {"overflow-wrap": "break-word"},
    },
    {  // Keeps long lines in one piece.
      says: /white-space/,
      of: "*",
      change: (element, {whiteSpace}) => /^(nowrap|pre)$/.test(whiteSpace) && element.textContent.length > 12 &&
          {"white-space": whiteSpace === "pre" ? "pre-wrap" : "normal"},
    },
    {  // Hides what does not fit, and so ends below its floats, as a row of two languages that stand beside each other.
      says: /float/,
      change: (float, look) => {
        let around = look.float === "none" ? body : float.parentElement;
        while (around !== body && getComputedStyle(around).overflow === "visible") around = around.parentElement;
        return around !== body && /^(block|list-item)$/.test(getComputedStyle(around).display) &&
            [[around, {"qvl-holds-floats": ""}]];
      },
    },
  ];

  const laidOut = [
    {  // Ties its lines to one piece, which fits on no page. What stands in a line needs some room below that, too.
      says: /display: *(inline-|grid|flex|table|var)|writing-mode/,
      change: (element, look) => {
        if (element.matches(drawn) || (look.display === "table" && element.matches("table"))) return;
        const isPiece = /^inline-|grid/.test(look.display) || look.writingMode !== pages.mode;
        const {column, depth} = pages.margins();
        const isTooWide = () => element.scrollWidth > element.clientWidth + 1 ||
            [...element.getClientRects()].some((part) => part[pages.along] > column + 1);
        const isTooLarge = () => isTooWide() || depthOf(element) > depth + 1 - px(look, "fontSize") / 2;
        return (isPiece ? isTooLarge() : /^(flex|table)$/.test(look.display) && isTooWide()) &&
            {display: "block", "writing-mode": pages.mode};
      },
    },
    {  // Has a caption, which should stand on the page of its picture if it is short.
      of: "body :is(img, svg, video)",
      change: (picture) => {
        let captions = 0;
        for (let box = picture.parentElement; box !== body; box = box.parentElement) {
          if (box.childElementCount < 2 || !isWhole(box, getComputedStyle(box))) continue;
          const depth = [...box.children].filter((part) => !part.contains(picture)).reduce(
              (sum, part) => sum + depthOf(part) + marginsOf(getComputedStyle(part)), 0);
          if (depth < pages.margins().depth / 3) captions += depth;
        }
        const around = picture.style?.getPropertyValue("--qvl-around");
        return captions > 0 &&
            {"--qvl-around": `calc(${around} + ${captions / px(getComputedStyle(root), "fontSize")}rem)`};
      },
    },
  ];

  const fitted = [
    {  // Asks for a whole section to stay on one page. The engine would leave the page before it empty.
      says: /break-inside/,
      change: (element, {breakInside}) => breakInside === "avoid" && depthOf(element) > pages.margins().depth &&
          {"break-inside": "auto"},
    },
    {of: "body", change: fitHeadings},
    formulas.fitted,
  ];

  return {written, laidOut, fitted};
})();
