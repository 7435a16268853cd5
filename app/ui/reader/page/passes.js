// Changes what books do so that it can be read in columns. Each list in books.js is a round: all of its passes look
// first, and then all change, or the engine would lay out the document anew for each of them.
const passes = (() => {
  const rulesOf = (sheet) => {
    try {
      return sheet.cssRules ?? [];
    } catch {  // it lies outside the book, so it was not loaded
      return [];
    }
  };

  // What the book says about looks, in the order in which it does: rules with their selectors, then elements.
  let said;
  const all = () => {
    if (said) return said;
    said = [];
    const add = (sheet) => {
      for (const rule of rulesOf(sheet)) {
        // No query knows the short names that a sheet has for its namespaces.
        const of = rule.selectorText?.replace(/[\w-]+\|(?=[\w*])/g, "*|");
        if (rule.style) said.push({style: rule.style, of, text: rule.style.cssText});
        add(rule.styleSheet ?? rule);
      }
    };
    for (const sheet of document.styleSheets) add(sheet);
    for (const of of document.querySelectorAll("[style]"))
      if (of.style) said.push({style: of.style, of, text: of.style.cssText});
    return said;
  };

  const words = "body *:not(svg, svg *, math, math *)";
  const elementsOf = ({says, of = words}) => {
    if (!says) return document.querySelectorAll(of);
    const found = all().filter(({text}) => says.test(text)).map(({of}) => of);
    const named = `:is(${found.filter((of) => typeof of === "string")})`, own = new Set(found);
    const asked = document.querySelectorAll(`:is(${named}, [style]):is(${of})`);
    return [...asked].filter((element) => !element.hasAttribute("style") || own.has(element) || element.matches(named));
  };

  const changesOf = ({change}, element) => {
    const changes = change(element, getComputedStyle(element)) || [];
    return Array.isArray(changes) ? changes : [[element, changes]];
  };

  const forNow = [];  // what brings back what was there before a change
  const write = (element, name, value, isForNow) => {
    const {style} = element;
    if (name.startsWith("qvl-")) {
      if (isForNow) forNow.push(() => element.removeAttribute(name));
      element.setAttribute(name, value);
    } else if (style) {
      const before = [style.getPropertyValue(name), style.getPropertyPriority(name)];
      if (isForNow) forNow.push(() => style.setProperty(name, ...before));
      style.setProperty(name, value, "important");
    }
  };

  return {
    all,
    onTakeBack: (undo) => void forNow.push(undo),
    saying: (says, of) => elementsOf({says, of}),

    run: (list, isForNow = false) => {  // did any of them change something?
      const asked = list.filter(({when}) => !when || when()), rules = asked.filter(({rule}) => rule);
      const ruled = rules.length ? all().flatMap(
          ({style, of}) => rules.map(({rule}) => [style, rule(style, of)]).filter(([, changes]) => changes)) : [];
      const changed = asked.filter(({change}) => change).flatMap(
          (pass) => [...elementsOf(pass)].flatMap((element) => changesOf(pass, element)));
      for (const [style, changes] of ruled)
        for (const name in changes) style.setProperty(name, changes[name], style.getPropertyPriority(name));
      for (const [element, changes] of changed)
        for (const name in changes) write(element, name, changes[name], isForNow);
      return ruled.length + changed.length > 0;
    },
    takeBack: () => {
      while (forNow.length) forNow.pop()();
    },
  };
})();
