type Disposable = Element & { __disposeRenderer?: () => void };

/**
 * Remembers how to end what an element keeps alive: a chart, a table, a document with its drawing tasks. Whoever
 * removes the element from the page for good calls `disposeRendererTree`.
 */
export function setDisposal(element: Element, release: () => void): void {
  (element as Disposable).__disposeRenderer = release;
}

/** Ends what an element and everything inside it keep alive. */
export function disposeRendererTree(root: Element): void {
  const elements: Disposable[] = [root, ...root.querySelectorAll("*")];
  for (const element of elements) {
    const release = element.__disposeRenderer;
    if (!release) continue;
    delete element.__disposeRenderer;
    try {
      release.call(element);
    } catch (error) {
      console.warn("[turn-block-renderers] renderer dispose failed", error);
    }
  }
}
