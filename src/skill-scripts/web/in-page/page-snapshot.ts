// biome-ignore-all lint/performance/useDomNodeTextContent: hidden text is no part of what the user sees

/** Any element. Fields and buttons have more members than the others. */
type PageElement = HTMLElement &
  Partial<Pick<HTMLInputElement, "value" | "required" | "disabled" | "labels" | "form">>;

export const SCAN_ID_ATTRIBUTE = "data-tovix-scan-id";

export type PageSnapshot = ReturnType<typeof takeSnapshot>;

/** Runs inside the page, so it can name nothing of this module. */
export function isRendered(): boolean {
  const controls =
    ":is(nav, aside, main, [role=navigation], [role=main]) :is(a, button), [role=menuitem], [role=tab]";
  const controlCount = document.querySelectorAll(controls).length;
  return controlCount >= 3 || (document.body?.innerText ?? "").trim().length > 200;
}

/** Runs inside the page too. It marks each control with a scan id, by which it can be clicked afterwards. */
export function takeSnapshot(scanIdAttribute: string) {
  const root = document.documentElement;
  const NAVIGATION =
    ":is(nav, aside, [role=navigation], [role=menubar], #menu, [id*=sidebar i], [class*=sidebar i], [class*=sider i])";
  const all = (selector: string, most: number, within = root): PageElement[] =>
    [...within.querySelectorAll<HTMLElement>(selector)].slice(0, most);
  const CHOICE = "input[type=radio], input[type=checkbox]";
  const attribute = (element: PageElement, ...names: string[]) =>
    names.map((name) => element.getAttribute(name)).find(Boolean) ?? "";
  const tagOf = (element: PageElement) => element.tagName.toLowerCase();
  const oneLine = (text: string) => text.replace(/\s+/g, " ").trim();
  const textOf = (element?: PageElement | null) =>
    element
      ? oneLine(element.innerText || element.textContent || "") || attribute(element, "aria-label")
      : "";
  const captionOf = (element: PageElement) => textOf(element) || attribute(element, "value");
  const titleOf = (element: PageElement, ownTag: string) =>
    textOf(all(`${ownTag}, h1, h2, h3`, 1, element)[0]) || attribute(element, "aria-label");
  const routeOf = (element: PageElement) =>
    attribute(element, "href", "to", "data-route", "data-path", "data-url", "router-link");
  const isShown = (element: PageElement) => element.checkVisibility({ visibilityProperty: true });
  /** Some frameworks turn a click on such a link into a request with that method. */
  const sendsWrite = (element: PageElement) =>
    !/^(?:get)?$/i.test(attribute(element, "data-method", "data-turbo-method"));
  /** In lower case: older pages write "HIDDEN" and "PASSWORD". */
  const typeOf = (element: PageElement) => attribute(element, "type").toLowerCase();
  /**
   * Older pages have no labels, and name a field in the cell before it. A cell with a whole form or table in it lays out
   * the page, and before it stands the menu.
   */
  const cellBefore = (field: PageElement) => {
    const own = field.closest("td");
    const cell = own?.querySelector("form, table") ? null : own?.previousElementSibling;
    return cell instanceof HTMLElement && !cell.querySelector("input, select, textarea") ? textOf(cell) : "";
  };
  /** The heading above a field that stands in a line of a table, as those of an order do. */
  const columnOf = (field: PageElement) => {
    const cell = field.closest("td");
    const line = cell?.closest("tr");
    const isHeading = (row: HTMLTableRowElement) =>
      row !== line &&
      row.cells.length === line?.cells.length &&
      [...row.cells].every(({ tagName }) => tagName === "TH");
    const headings = [...(line?.closest("table")?.rows ?? [])].find(isHeading);
    return cell && headings ? textOf(headings.cells[cell.cellIndex]) : "";
  };
  const ownLabelOf = (field: PageElement) =>
    // A label around a list holds the texts of its options too.
    textOf(field.labels?.[0]).replace(textOf(field), "").trim() || attribute(field, "aria-label");
  /** Some frameworks put the label beside the field, in a box of their own. */
  const labelAround = (field: PageElement) => {
    for (let box = field.parentElement, depth = 0; box && depth < 5; box = box.parentElement, depth++) {
      if (box.querySelectorAll("input, select, textarea").length > 1) return "";
      const [label] = all("label", 1, box);
      if (label) return textOf(label);
    }
    return "";
  };
  const textBefore = ({ previousSibling: before }: PageElement) =>
    before instanceof HTMLElement && before.querySelector("input, select, textarea")
      ? ""
      : oneLine(before?.textContent ?? "").slice(0, 40);
  const labelOf = (field: PageElement) =>
    ownLabelOf(field) ||
    columnOf(field) ||
    cellBefore(field) ||
    labelAround(field) ||
    attribute(field, "placeholder") ||
    textBefore(field) ||
    attribute(field, "name");
  const choiceLabelOf = (choice: PageElement) =>
    ownLabelOf(choice) || oneLine(choice.nextSibling?.textContent ?? "");
  /** The label of its first choice would name the whole group. */
  const groupLabelOf = (choice: PageElement) =>
    textOf(choice.closest("fieldset")?.querySelector("legend")) ||
    columnOf(choice) ||
    cellBefore(choice) ||
    attribute(choice, "name");

  const choices = all(CHOICE, 5000);
  const optionsOf = (field: PageElement) => {
    const name = attribute(field, "name");
    const isSelect = tagOf(field) === "select";
    const elements = isSelect
      ? all("option", 80, field)
      : choices.filter((one) => name && attribute(one, "name") === name);
    return elements.slice(0, 80).map((one) => ({
      label: isSelect ? textOf(one) : choiceLabelOf(one),
      value: String(one.value ?? ""),
      type: typeOf(one),
    }));
  };
  const places = new Map(all("input, select, textarea", 5000).map((field, place) => [field, place]));
  const isGroup = (field: PageElement) => field.matches(CHOICE) && optionsOf(field).length > 1;
  const fieldOf = (field: PageElement) => ({
    label: isGroup(field) ? groupLabelOf(field) : labelOf(field),
    tag: tagOf(field),
    type: typeOf(field) || tagOf(field) + (field.matches("select[multiple]") ? "-multiple" : ""),
    name: attribute(field, "name"),
    placeholder: attribute(field, "placeholder"),
    autocomplete: attribute(field, "autocomplete"),
    required: Boolean(field.required) || attribute(field, "aria-required") === "true",
    disabled: Boolean(field.disabled) || attribute(field, "aria-disabled") === "true",
    readonly: field.getAttribute("readonly") !== null,
    options: optionsOf(field).filter(({ label, value }) => label || value),
    place: places.get(field) ?? -1,
    isShown: isShown(field),
    ...(holdsRecord(field) && { holdsRecord: true as const }),
    ...(columnOf(field) && { isInLine: true as const }),
  });
  /** A group of choices is one field: a table of permissions would else list each of hundreds with all the others. */
  const fieldsIn = (within: PageElement) => {
    const groups = new Set<string>();
    const isFirstOfGroup = (field: PageElement) => {
      const group = field.matches(CHOICE) && attribute(field, "name");
      return !group || (!groups.has(group) && groups.add(group));
    };
    return all("input, select, textarea", 5000, within).filter(isFirstOfGroup).slice(0, 160).map(fieldOf);
  };
  const submittingIn = (form: PageElement) =>
    all("button:not([type=button], [type=reset]), input[type=submit]", 20, form);
  /** The buttons of an editor's toolbar count only in a form that has no other. */
  const submitButtonsOf = (form: PageElement) => {
    const submitting = submittingIn(form);
    return (submitting.length > 0 ? submitting : all("button", 20, form)).map(captionOf);
  };
  /** What the browser would send, without files and the button. */
  const sentBy = (form: HTMLFormElement) =>
    [...new FormData(form)].flatMap(([name, value]) => (typeof value === "string" ? { name, value } : []));
  const addressed = [...new URLSearchParams(location.search).values()];
  /** Such a hidden field chooses the record that the form changes. "new", 0 and -1 stand for none. */
  const holdsRecord = (field: PageElement) => {
    const value = String(field.value ?? "").trim();
    if (typeOf(field) !== "hidden" || /^(?:-.*|0*)$/.test(value)) return false;
    return /\d/.test(value) || addressed.includes(value);
  };
  /** Older pages are laid out with tables too. Only one with headings lists records. */
  const isInRow = (element: PageElement) => {
    const table = element.closest("table, [role=grid], [role=table], [role=treegrid]");
    const isCell = element.closest("td, [role=gridcell], [role=cell], [role=row]") !== null;
    // The whole menu of some systems is such a table.
    const listsRecords = !table || table.matches("[role]") || table.querySelector("th") !== null;
    return isCell && listsRecords && !table?.closest(NAVIGATION);
  };
  /** What it says beside its menus, headings and controls. */
  const shownData = () => {
    const frame = `${NAVIGATION}, header, footer, script, style, noscript, template, option, button, label, th, h1, h2, h3`;
    const texts = new Set<string>();
    const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT);
    while (texts.size < 1000 && walker.nextNode()) {
      const text = oneLine(walker.currentNode.nodeValue ?? "");
      const element = walker.currentNode.parentElement;
      // A single character stands in any answer. Many menus are mere links, and so are the names in a list.
      if (text.length < 2 || !element || element.closest(`head, ${frame}`)) continue;
      if (isInRow(element) || !element.closest("a")) texts.add(text);
    }
    return [...texts];
  };
  const linkOf = (element: PageElement) => ({
    text: textOf(element),
    route: routeOf(element),
    sendsWrite: sendsWrite(element),
    isOnRecord: isInRow(element) || element.closest("dialog, [role=dialog], [role=alertdialog]") !== null,
  });

  // An id of an earlier snapshot must not lead a click to another control.
  for (const element of root.querySelectorAll(`[${scanIdAttribute}]`))
    element.removeAttribute(scanIdAttribute);
  const controls = all(
    `summary, [role=tab], [role=menuitem], [role=treeitem], button, [role=button], a[href], ${NAVIGATION} [tabindex="0"]:not(input)`,
    180,
  );
  for (const [index, control] of controls.entries()) control.setAttribute(scanIdAttribute, `i${index}`);

  return {
    title: document.title,
    baseUri: document.baseURI,
    language: attribute(root, "lang"),
    bodyText: textOf(document.body).slice(0, 1300),
    showsPasswordField: all(
      "input[type=password], input:is([autocomplete*=password i], [name*=password i]):not([type=checkbox], [type=radio])",
      20,
    ).some(isShown),
    headings: all("h1, h2, h3", 30).map((one) => ({ level: tagOf(one), text: textOf(one) })),
    landmarks: all(
      "main, nav, aside, header, footer, [role=main], [role=navigation], [role=menu], [role=tablist]",
      30,
    ).map((one) => ({ role: attribute(one, "role") || tagOf(one), text: textOf(one).slice(0, 340) })),
    navItems: all(
      ":is(nav, aside, [role=navigation]) :is(a, button), :is([role=menu], [role=menubar]) [role=menuitem], [role=tab]",
      120,
    ).map(linkOf),
    links: all("a[href]", 200).map(linkOf),
    buttons: all("button, [role=button], input[type=button], input[type=submit]", 120).map((one) => ({
      text: captionOf(one),
      type: attribute(one, "type", "role") || tagOf(one),
    })),
    inputs: fieldsIn(root),
    forms: all("form", 40).map((form) => ({
      label: titleOf(form, "legend"),
      action: attribute(form, "action"),
      method: attribute(form, "method") || "get",
      submitButtons: submitButtonsOf(form),
      pressed: submittingIn(form).map((one) => ({
        label: captionOf(one),
        value: attribute(one, "name") && `${attribute(one, "name")}=${one.value ?? ""}`,
      })),
      fields: fieldsIn(form),
      sent: form instanceof HTMLFormElement ? sentBy(form) : [],
    })),
    tables: all("table, [role=table], [role=grid]", 20).map((table) => ({
      caption: titleOf(table, "caption"),
      headers: all("th, [role=columnheader]", 200, table).map(textOf).filter(Boolean).slice(0, 30),
      rowCount: table.querySelectorAll("tbody tr, [role=row]").length,
    })),
    shownData: shownData(),
    frames: all("iframe, frame", 20).map((frame) => ({
      title: attribute(frame, "title", "name"),
      src: attribute(frame, "src"),
    })),
    controls: controls.map((control) => ({
      ...linkOf(control),
      scanId: attribute(control, scanIdAttribute),
      text: captionOf(control),
      tag: tagOf(control),
      role: attribute(control, "role"),
      type: attribute(control, "type"),
      ariaExpanded: attribute(control, "aria-expanded"),
      ariaControls: attribute(control, "aria-controls"),
      insideForm: Boolean(control.form ?? control.closest("form")),
      isClickable: isShown(control) && !control.disabled,
      isInNavigation: control.closest(NAVIGATION) !== null,
    })),
  };
}
