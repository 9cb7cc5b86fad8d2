/** Each as it stands in the page, where that shows it. */
export function shownTexts(): string[] {
  const texts: string[] = [];
  const nodes = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
  while (nodes.nextNode()) {
    const { nodeValue, parentElement: parent } = nodes.currentNode;
    const isShown = parent?.checkVisibility({ opacityProperty: true, visibilityProperty: true });
    if (nodeValue?.trim() && isShown && !parent?.closest("textarea, select")) texts.push(nodeValue);
  }
  return texts;
}
