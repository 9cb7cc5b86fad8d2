/**
 * Calls back as soon as an element has a place on the page, and whenever its size changes. An article is often built
 * before it stands in the page, or while its conversation is hidden. Answers what ends the watch.
 */
export function watchShownSize(element: Element, onSize: () => void): () => void {
  const observer = new ResizeObserver(([entry]) => {
    if (entry && entry.contentRect.width > 0) onSize();
  });
  observer.observe(element);
  return () => observer.disconnect();
}
