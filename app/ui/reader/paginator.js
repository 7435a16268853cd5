// Lays out a chapter as pages and speaks with the reader's window. Runs beside the document, in a world of its own.
(() => {
  if (window.qvl) return;
  const post = (message) => {
    const call = {type: 6, id: 0, object: "reader", method: "post", args: [JSON.stringify(message)]};
    qt.webChannelTransport.send(JSON.stringify(call));
  };
  window.qvl = {post};
})();
