/** Keeps each number with dashes on one line, as a telephone number: browsers end lines behind a dash. */
export function keepNumbersWhole(): void {
  const nodes = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (nodes.nextNode()) texts.push(nodes.currentNode as Text);
  for (const text of texts) {
    const numbers = [...text.data.matchAll(/\+?\p{Nd}+(?:-\p{Nd}+)+/gu)].reverse();
    const parent = numbers.length > 0 && text.parentElement;
    // Each text in a flexible box would become a box of its own.
    if (!parent || /flex|grid/.test(getComputedStyle(parent).display) || parent.closest("svg, textarea"))
      continue;
    let block: Element = parent;
    while (getComputedStyle(block).display === "inline" && block.parentElement) block = block.parentElement;
    for (const { 0: number, index } of numbers) {
      const range = document.createRange();
      range.setStart(text, index);
      range.setEnd(text, index + number.length);
      // It would stand out of a narrow cell, and paper is narrower than a window.
      if (2 * range.getBoundingClientRect().width < block.clientWidth)
        range.surroundContents(document.createElement("nobr"));
    }
  }
}
