export interface Candidate {
  /** Its place among all interactive elements of the page. */
  readonly i: number;
  readonly tag: string;
  readonly type: string;
  readonly name: string;
  readonly visible: boolean;
  readonly isPassword: boolean;
  /** Of a link. */
  readonly href: string;
  /** What its row of a list says, since the same button stands in each. */
  readonly row: string;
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

/** What the fields of a page hold. Runs inside the page. */
export const heldBy = (fields: (Element & Partial<HTMLInputElement>)[]): string =>
  JSON.stringify(fields.map(({ type, checked, value }) => [type, checked, value]));

/** What a field holds is never its name, which goes to the model and into the trajectory. */
export function describeElements(elements: HTMLElement[]): Candidate[] {
  return elements.slice(0, 60).map((element, i) => {
    const control =
      element instanceof HTMLInputElement || element instanceof HTMLButtonElement ? element : null;
    const hasLabels =
      control || element instanceof HTMLSelectElement || element instanceof HTMLTextAreaElement;
    const label = hasLabels ? (element as HTMLInputElement).labels?.[0] : null;
    const isList = element instanceof HTMLSelectElement;
    const type = (element.getAttribute("type") ?? "").toLowerCase();
    const names = [
      element.getAttribute("aria-label"),
      element.getAttribute("placeholder"),
      // biome-ignore lint/performance/useDomNodeTextContent: hidden text is no part of what the user sees
      isList ? "" : element.innerText,
      ["button", "submit", "reset"].includes(type) ? control?.value : "",
      // A label around a list or a text holds what is in them too.
      label?.textContent?.replace(element.textContent ?? "", ""),
      element.getAttribute("name"),
    ];
    const { width, height, top } = element.getBoundingClientRect();
    return {
      i,
      tag: element.localName,
      type,
      name: (names.find((name) => name?.trim()) ?? "").trim().slice(0, 80),
      visible: width > 0 && height > 0 && top < innerHeight + 200,
      isPassword: type === "password",
      // biome-ignore lint/performance/useDomNodeTextContent: hidden text is no part of what the user sees
      row: (element.closest<HTMLElement>("tr, li, [role=row], [role=listitem]")?.innerText ?? "")
        .replace(/\s+/g, " ")
        .trim()
        .slice(0, 80),
      href: element instanceof HTMLAnchorElement ? element.href : "",
      isNavigation: element.closest("nav, aside, [role=navigation], [role=menubar], [role=tab]") !== null,
      posts: control?.type === "submit" && control.form?.getAttribute("method")?.toLowerCase() === "post",
    };
  });
}
