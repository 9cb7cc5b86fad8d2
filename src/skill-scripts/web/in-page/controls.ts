export interface Candidate {
  /** Its place among all interactive elements of the page. */
  readonly i: number;
  readonly tag: string;
  readonly type: string;
  readonly name: string;
  readonly isPassword: boolean;
  /** What a field holds now, a list by its chosen words. Null of a password, and of what is no field. */
  readonly holds: string | null;
  /** Of a link. */
  readonly href: string;
  /** What its row, card or group says and holds, since the same field or button stands in each. */
  readonly line: string;
  /** It stands in a navigation, or is a tab. */
  readonly isNavigation: boolean;
  /** A click on it posts a form, whatever it says. */
  readonly posts: boolean;
}

export const PRESSABLE_ATTRIBUTE = "data-tovix-pressable";

/** Many menus open by a plain text, which only its pointer tells from the others. Runs inside the page. */
export function markPressable({ controls, attribute }: { controls: string; attribute: string }): void {
  const hasPointer = (element: Element | null) => element && getComputedStyle(element).cursor === "pointer";
  for (const element of document.querySelectorAll("body :is(span, div, li, td, i, svg)"))
    element.toggleAttribute(
      attribute,
      Boolean(
        hasPointer(element) &&
          !hasPointer(element.parentElement) &&
          !element.closest(`${controls}, label`) &&
          !element.querySelector(controls),
      ),
    );
}

/**
 * What the fields of a page hold, and how its parts are marked: a library's own drop-downs and boxes are no fields, and
 * show by a class what is chosen. Runs inside the page.
 */
export function heldBy(fields: (Element & Partial<HTMLInputElement>)[]): string {
  const MARKS = ["class", "aria-checked", "aria-selected", "aria-expanded", "aria-pressed"];
  const marked = document.querySelectorAll(MARKS.map((name) => `body [${name}]`).join());
  return JSON.stringify([
    fields.map(({ type, checked, value }) => [type, checked, value]),
    [...marked].map((element) => MARKS.map((name) => element.getAttribute(name) ?? "").join(" ")),
  ]);
}

/** The controls that a model may choose from, and the texts of the page, line by line. Runs inside the page. */
export function describePage(elements: HTMLElement[]): { candidates: Candidate[]; lines: string[] } {
  const MOST = { others: 60, fields: 200, nameChars: 80, lineChars: 200, valueChars: 120 };
  const FIELD =
    "input:not([type=hidden], [type=button], [type=submit], [type=reset], [type=image]), select, textarea";
  // Many pages show a password as plain text when the user wants to read it.
  const SECRET = ["type", "autocomplete", "name", "id"]
    .flatMap((name) => [`[${name}*=passw i]`, `[${name}*=pwd i]`])
    .join();
  const oneLine = (text: string) => text.replace(/\s+/g, " ").trim();

  const holdsOf = (field: Element): string | null => {
    if (!field.matches(FIELD) || field.matches(SECRET)) return null;
    if (field instanceof HTMLSelectElement)
      return oneLine([...field.selectedOptions].map(({ text }) => text).join(", "));
    const { type, checked, value } = field as HTMLInputElement;
    return ["checkbox", "radio"].includes(type) ? (checked ? "chosen" : "not chosen") : oneLine(value);
  };
  /** As the user reads them, without the choices of a list that are not chosen. */
  const wordsOf = (node: Node | null, withValues = false): string => {
    if (node instanceof Text) return node.data.replace(/\s+/g, " ");
    if (!(node instanceof HTMLElement)) return "";
    const { display, visibility } = getComputedStyle(node);
    if (display === "none" || visibility === "hidden") return "";
    if (node.matches("input, select, textarea")) return withValues ? ` ${holdsOf(node) ?? ""} ` : " ";
    const words = [...node.childNodes].map((child) => wordsOf(child, withValues)).join("");
    if (node.localName === "br") return "\n";
    if (display === "inline" || display === "contents") return words;
    return /^(?:inline|table-cell)/.test(display) ? ` ${words} ` : `\n${words}\n`;
  };

  const headings = [...document.querySelectorAll<HTMLElement>("th, [role=columnheader]")].map((heading) => ({
    heading,
    place: heading.getBoundingClientRect(),
  }));
  const tables: Element[] = [...document.querySelectorAll("table")];
  /** Some frameworks put the headings into a table of their own, so only their place tells. */
  const headingAbove = (field: Element) => {
    const own = field.closest("table, [role=grid], [role=table]");
    if (!own || !field.closest("td, [role=cell], [role=gridcell]")) return "";
    const before = tables[tables.indexOf(own) - 1];
    const apart = before?.querySelector("td") ? null : before;
    const { left, width, top } = field.getBoundingClientRect();
    const middle = left + width / 2;
    const above = headings.findLast(
      ({ heading, place }) =>
        (own.contains(heading) || apart?.contains(heading)) &&
        place.left <= middle &&
        middle < place.right &&
        place.bottom <= top + 1,
    );
    return wordsOf(above?.heading ?? null);
  };
  const fields = elements.filter((element) => element.matches(FIELD));
  const places = new Map(fields.map((field, at) => [field, at]));
  /** Counting the fields of each box would take seconds on a long page. */
  const isAlone = (field: HTMLElement, box: Element | null) => {
    const at = places.get(field) ?? 0;
    return box !== null && ![fields[at - 1], fields[at + 1]].some((other) => other && box.contains(other));
  };
  const labels = new Map<Node, Map<HTMLElement | null, HTMLElement>>();
  /** The browser searches the whole page each time that a field is asked for its labels. */
  const labelOf = (field: HTMLElement) => {
    const root = field.getRootNode() as Document | ShadowRoot;
    const known = labels.get(root);
    if (known) return known.get(field) ?? null;
    const all = [...root.querySelectorAll("label")].reverse();
    const own = new Map(all.map((label) => [label.control, label]));
    labels.set(root, own);
    return own.get(field) ?? null;
  };
  /** Some frameworks put the label beside the field, in a box of their own, and older pages into the cell before it. */
  const labelBeside = (field: HTMLElement) => {
    const cell = field.closest("td");
    const before = isAlone(field, cell) ? cell?.previousElementSibling : null;
    if (before && !before.querySelector(FIELD)) return wordsOf(before);
    for (let box = field.parentElement, depth = 0; isAlone(field, box) && depth < 5; depth++) {
      const label = box?.querySelector("label");
      if (label) return wordsOf(label);
      box = box?.parentElement ?? null;
    }
    return "";
  };
  const textBefore = (field: Element) => {
    let [before, words] = [field.previousSibling, ""];
    for (; before && !words; before = before.previousSibling) {
      if (before instanceof Element && (before.matches(FIELD) || before.querySelector(FIELD))) return "";
      // Many quantities stand between two buttons.
      words =
        before instanceof Element && before.matches("button, [role=button]") ? "" : oneLine(wordsOf(before));
    }
    return words;
  };
  /** Of a button that is only a picture or a sign. */
  const wordsOfPicture = (element: Element) =>
    [element, ...element.querySelectorAll("*")]
      .flatMap((one) => [
        one.getAttribute("title"),
        one.getAttribute("alt"),
        one.getAttribute("aria-label"),
        one.localName === "title" ? one.textContent : "",
      ])
      .find((words) => words?.trim()) ?? "";
  const nameOf = (element: HTMLElement): string => {
    const attribute = (name: string) => element.getAttribute(name) ?? "";
    const names = element.matches(FIELD)
      ? [
          () => attribute("aria-label"),
          () => wordsOf(labelOf(element)),
          () => headingAbove(element),
          () => labelBeside(element),
          () => attribute("placeholder"),
          () => attribute("name"),
          () => textBefore(element),
        ]
      : [
          () => attribute("aria-label"),
          () => wordsOf(element).replace(/^[^\p{L}\p{N}]+$/u, ""),
          () => (element.matches("input") ? (element as HTMLInputElement).value : ""),
          () => wordsOfPicture(element),
          () => wordsOf(element),
          () => attribute("name"),
        ];
    for (const read of names) {
      const name = oneLine(read());
      if (name) return name;
    }
    return "";
  };

  const shown = elements.flatMap((element, i) => {
    const { width, height, top } = element.getBoundingClientRect();
    if (width === 0 || height === 0) return [];
    const name = nameOf(element).slice(0, MOST.nameChars);
    const isNear = top < innerHeight + 200;
    return [{ element, i, name, isNear, kind: `${element.localName} ${name.replace(/\d+/g, "")}` }];
  });
  const alike = new Map<string, typeof shown>();
  for (const one of shown) alike.set(one.kind, [...(alike.get(one.kind) ?? []), one]);
  /** The largest box around it that has no other of its kind, with what stands above that. */
  const lineOf = ({ element, kind }: (typeof shown)[number]): string => {
    const others = (alike.get(kind) ?? []).filter((one) => one.element !== element);
    const holdsOther = (box: Node) => others.some((one) => box.contains(one.element));
    let box: HTMLElement | null = element;
    if (others.length === 0) box = element.closest("tr, li, [role=row], [role=listitem]");
    else while (box.parentElement && !holdsOther(box.parentElement)) box = box.parentElement;
    let above = "";
    for (
      let before = others.length > 0 ? box?.previousSibling : null;
      before && !holdsOther(before) && above.length < MOST.nameChars;
      before = before.previousSibling
    )
      above = oneLine(`${wordsOf(before, true)} ${above}`);
    return oneLine(`${above.slice(-MOST.nameChars)} ${wordsOf(box, true)}`).slice(0, MOST.lineChars);
  };
  const isButton = (element: Element) => element.matches("button, [role=button], input");
  const isInForm = (element: HTMLElement) =>
    element.matches(FIELD) ||
    (isButton(element) && Boolean((element as HTMLButtonElement).form?.querySelector(FIELD)));
  const count = { others: 0, fields: 0 };
  const chosen = shown.filter(({ element, name, kind, isNear }) => {
    if (!name && !element.matches(FIELD)) return false;
    // A page is saved by a button that often stands at its end.
    if (isButton(element) && !element.matches(FIELD) && alike.get(kind)?.length === 1) return true;
    return isInForm(element) ? ++count.fields <= MOST.fields : isNear && ++count.others <= MOST.others;
  });

  const candidates = chosen.map((one) => {
    const { element, i, name } = one;
    const control =
      element instanceof HTMLInputElement || element instanceof HTMLButtonElement ? element : null;
    const type = (element.getAttribute("type") ?? "").toLowerCase();
    return {
      i,
      tag: element.localName,
      type,
      name,
      isPassword: type === "password",
      holds: holdsOf(element)?.slice(0, MOST.valueChars) ?? null,
      line: lineOf(one),
      href: element instanceof HTMLAnchorElement ? element.href : "",
      isNavigation: element.closest("nav, aside, [role=navigation], [role=menubar], [role=tab]") !== null,
      posts: control?.type === "submit" && control.form?.getAttribute("method")?.toLowerCase() === "post",
    };
  });
  return { candidates, lines: wordsOf(document.body).split("\n").map(oneLine).filter(Boolean) };
}
