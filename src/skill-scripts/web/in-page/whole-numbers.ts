/**
 * That of an account, or one in groups such as a telephone number. Whoever reads half of it at the end of a line takes that for the
 * whole.
 */
export const NUMBER_IN_GROUPS =
  /\p{Lu}{2}\d\d(?:[ \u00a0][\p{Lu}\d]{4}){2,}(?:[ \u00a0][\p{Lu}\d]{1,3})?(?![\p{L}\d])|(?<!\p{Nd})[+(]{0,2}\p{Nd}+(?:(?:[ \u00a0-]\(?|\)[ \u00a0-]?)\p{Nd}+)+/gu;

/** Keeps each `numberInGroups` on one line: browsers end lines at a blank, and behind a dash. */
export function keepNumbersWhole(numberInGroups: RegExp): void {
  const nodes = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  type Place = [text: Text, start: number, end: number];
  const found: Place[] = [];
  const inFlexible = new Set<Text>();
  const range = document.createRange();
  const page = document.documentElement.style;
  const { width: given } = page;
  // Paper is narrower than a window. A label keeps its size, and so does a card.
  page.width = `${innerWidth / 2}px`;
  const select = (...[text, start, end]: Place) => {
    range.setStart(text, start);
    range.setEnd(text, end);
  };
  while (nodes.nextNode()) {
    const text = nodes.currentNode as Text;
    const numbers = [...text.data.matchAll(numberInGroups)].reverse();
    const parent = numbers.length > 0 && text.parentElement;
    if (!parent || parent.closest("svg, textarea")) continue;
    if (/flex|grid/.test(getComputedStyle(parent).display)) inFlexible.add(text);
    let block: Element = parent;
    while (getComputedStyle(block).display === "inline" && block.parentElement) block = block.parentElement;
    for (const { 0: number, index } of numbers) {
      const place: Place = [text, index, index + number.length];
      select(...place);
      // Of one that is on two lines already, these are its parts. A blank at the end of a line has no width there.
      const parts = [...range.getClientRects()];
      const blank = number.includes(" ") ? Number.parseFloat(getComputedStyle(parent).fontSize) / 3 : 0;
      const width = parts.reduce((sum, part) => sum + part.width, (parts.length - 1) * blank);
      const { paddingLeft, paddingRight } = getComputedStyle(block);
      const room = block.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight);
      // Else it would stand out of its box.
      if (Math.floor(width) <= room) found.push(place);
    }
  }
  // Only now: each change between two measurements would lay out the whole page anew.
  for (const text of inFlexible) {
    // There each part of a text would become a box of its own. This is the one that the browser makes around the whole.
    const whole = document.createElement("span");
    whole.style.cssText = "all: unset; unicode-bidi: inherit";
    text.replaceWith(whole);
    whole.append(text);
    // A script or a comment may have parted the text.
    for (let next = whole.nextSibling; next && !(next instanceof Element); next = whole.nextSibling)
      whole.append(next);
    for (let last = whole.previousSibling; last && !(last instanceof Element); last = whole.previousSibling)
      whole.prepend(last);
  }
  const kept = found.map((place) => {
    select(...place);
    const number = document.createElement("nobr");
    range.surroundContents(number);
    return { number, text: place[0] };
  });
  // Its neighbours in a flexible box may leave it less room.
  const isTooWide = (box: Element | null) => box !== null && box.scrollWidth > box.clientWidth + 1;
  const tooWide = kept.filter(({ number, text }) => {
    const whole = inFlexible.has(text) && number.parentElement;
    return whole && (isTooWide(whole) || isTooWide(whole.parentElement));
  });
  for (const { number } of tooWide) number.style.whiteSpace = "normal";
  page.width = given;
}
