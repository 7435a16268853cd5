// What the other rooms stand on. The script runs beside the document, in a world of its own, and leaves its text as it
// is.
const root = document.documentElement, body = document.body;
const options = {bg: "#fff", fg: "#000", link: "#a00", scale: 1, zoom: 1, themed: false, dark: false, whole: true,
                 mx: 24, my: 32, hl: {}};
// Has the book laid it out itself? Do its pages run to the left? The ids that its contents name in it
let chapter = {fixed: false, leftwards: false, anchors: []};
let number;  // of this document; messages of an earlier one are not taken for its own

const drawn = "img, svg, video, audio, object, iframe";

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

const isHidden = (element) => element && element !== body && element !== root &&  // also the style of a drawing
    (getComputedStyle(element).display === "none" || element.localName === "style" || isHidden(element.parentElement));

const isInline = (element) => /^(inline|ruby)$/.test(getComputedStyle(element).display);
const blockAround = (node) => {
  do node = node.parentElement;
  while (isInline(node));
  return node;
};

const hasGround = (element) => {
  const {backgroundColor, backgroundImage} = getComputedStyle(element);
  return backgroundColor !== "rgba(0, 0, 0, 0)" || backgroundImage !== "none";
};
