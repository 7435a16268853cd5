// Lays out the chapter, and speaks with the reader's window.

// Of a saved web page: other sizes of its pictures, which the book has left where they were. A picture keeps the scale
// of the one that was chosen, so another takes its place.
for (const picture of document.querySelectorAll(":is(img[src], source)[srcset]")) {
  picture.removeAttribute("srcset");
  picture.replaceWith(picture.cloneNode());
}

const style = new CSSStyleSheet(), formulaStyle = new CSSStyleSheet();
document.adoptedStyleSheets = [formulaStyle, style];

let isStale = true;  // what stands is not what the options ask for

// What stands in the elements themselves would win over the page's own rules.
const giveWay = () => {
  for (const {style} of [root, ...body ? [body] : []])
    for (const name of [...style]) style.setProperty(name, style.getPropertyValue(name));
};

// Laid out anew and not changed from what stands, or the engine may break lines at other places than before.
const hide = () => {
  root.style.setProperty("display", "none", "important");
  root.getBoundingClientRect();
};

const layOut = () => {
  if (!isStale && !pages.hasOtherSize()) return;
  const isFirst = piece.found === undefined;
  isStale = false;
  pages.measure();
  // The first time, the window has hidden it: nobody sees a document without pages, and it is laid out only once.
  root.removeAttribute("hidden");
  hide();
  passes.takeBack();
  if (isFirst) {
    if (!piece.find()) look.findRem(), pages.findFlow(), giveWay();
    passes.run(piece.found ? piece.passes : books.written);
    formulaStyle.replaceSync(formulas.prepare());
  }
  if (piece.found) piece.fit();
  style.replaceSync((piece.found ? piece.sheet() : look.text()) + look.marks());
  const isOneColumn = !piece.found && tables.areMany();
  if (isOneColumn) tables.measure(true);
  root.style.removeProperty("display");
  if (piece.found) return;
  const isTamed = passes.run(books.laidOut, true), isFitted = passes.run(books.fitted, true);
  const isCut = strips.cut();
  if (tables.fit(isOneColumn) || isTamed || isFitted || isCut) hide(), root.style.removeProperty("display");
  pages.countAll();
};

let wanted = null;  // where to go when the fonts are there; null: stay
let isSettling = false;
const settle = (target, ended) => {
  wanted = target ?? wanted;
  if (isSettling) return;
  isSettling = true;
  if (piece.found === undefined) {  // only now does the engine know what fonts it needs
    layOut();
    isStale = document.fonts.status === "loading";
    if (isStale) root.style.setProperty("opacity", "0", "important");  // nobody asked for its first page
    document.fonts.ready.then(awaitSigns);
  }
  const settled = () => {
    isSettling = false;
    const to = wanted, progression = pages.now / pages.count;
    wanted = null;
    layOut();
    if (to || !place.isKnown || piece.found) place.go(to ?? {progression});
    else place.stay();
    root.style.removeProperty("opacity");
    ended?.();
  };
  document.fonts.ready.then(settled, settled);
};

// What an <object> or <details> holds may appear only now.
const grown = () => {
  if (!pages.width || piece.found) return;
  if (isSettling) return void (isStale = true);
  const before = pages.count;
  pages.countAll();
  if (pages.count === before) return;
  if (place.isKnown) place.stay();
  else place.turnTo(pages.now);
};
for (const type of ["load", "error", "toggle", "loadedmetadata"])
  document.addEventListener(type, () => requestAnimationFrame(grown), true);

// So may what a style puts into the text, as the sign before a note. Those pictures tell nobody that they are there.
const awaitSigns = () => {
  if (piece.found) return;
  const signs = new Set();
  for (const {style: {content, listStyleImage, parentRule}} of passes.all())
    for (const [, url] of `${content} ${listStyleImage}`.matchAll(/url\("(.*?)"\)/g))
      signs.add(new URL(url, parentRule?.parentStyleSheet.href ?? document.baseURI).href);
  const come = (src) => new Promise((done) => Object.assign(new Image(), {onload: done, onerror: done, src}));
  if (signs.size) Promise.all([...signs].map(come)).then(() => (isStale = true, settle(null)));
};

addEventListener("resize", () => {
  if (number !== undefined && pages.hasOtherSize()) settle(null);
});

window.qvl = {
  setup: (document, given, target, about = chapter) => {
    number = document, chapter = about;
    Object.assign(options, given);
    try {
      settle(target, () => post({type: "loaded"}));
    } catch (error) {  // whatever a book has that nobody thought of, the reader can go on beside it
      console.error(error);
      post({type: "failed"});
    }
  },
  restyle: (given) => {
    Object.assign(options, given);
    isStale = true;
    settle(null);
  },
  go: (target) => settle(target),
  next: () => place.turn("next", pages.now + 1),
  prev: () => place.turn("prev", pages.now - 1),
  text: () => text.all,
  spoken: marks.spoken,
  paint: marks.paint,
  selection: marks.selection,
  quoted: marks.quoted,
  choose: hand.choose,
  clearSelection: () => getSelection().removeAllRanges(),
};
