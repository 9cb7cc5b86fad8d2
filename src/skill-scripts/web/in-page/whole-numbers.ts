/** Keeps each number with dashes on one line, as a telephone number: browsers end lines behind a dash. */
export function keepNumbersWhole(): void {
  const nodes = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  type Place = [text: Text, start: number, end: number];
  const found: Place[] = [];
  const range = document.createRange();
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
      // It would stand out of a narrow cell, and paper is narrower than a window.
      if (2 * range.getBoundingClientRect().width < block.clientWidth) found.push(place);
    }
  }
  // Only now: each change between two measurements would lay out the whole page anew.
  for (const place of found) {
    select(...place);
    range.surroundContents(document.createElement("nobr"));
  }
}
