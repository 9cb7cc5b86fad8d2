/** Keeps each number with dashes on one line, as a telephone number: browsers end lines behind a dash. */
export function keepNumbersWhole(): void {
  const nodes = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  type Place = [text: Text, start: number, end: number];
  const found: Place[] = [];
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
    const numbers = [...text.data.matchAll(/\+?\p{Nd}+(?:-\p{Nd}+)+/gu)].reverse();
    const parent = numbers.length > 0 && text.parentElement;
    // Each text in a flexible box would become a box of its own.
    if (!parent || /flex|grid/.test(getComputedStyle(parent).display) || parent.closest("svg, textarea"))
      continue;
    let block: Element = parent;
    while (getComputedStyle(block).display === "inline" && block.parentElement) block = block.parentElement;
    for (const { 0: number, index } of numbers) {
      const place: Place = [text, index, index + number.length];
      select(...place);
      // Of one that is on two lines already, these are its parts.
      const width = [...range.getClientRects()].reduce((sum, part) => sum + part.width, 0);
      const { paddingLeft, paddingRight } = getComputedStyle(block);
      const room = block.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight);
      // Else it would stand out of its box.
      if (Math.floor(width) <= room) found.push(place);
    }
  }
  page.width = given;
  // Only now: each change between two measurements would lay out the whole page anew.
  for (const place of found) {
    select(...place);
    range.surroundContents(document.createElement("nobr"));
  }
}
