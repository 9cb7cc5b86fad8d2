/**
 * Gives an element exactly these children in this order. What is in its place already is not touched, and the
 * focus stays where it is, also on a child that has to move.
 */
export function arrange(parent: HTMLElement, children: readonly HTMLElement[]): void {
  const focused = document.activeElement;
  const wanted = new Set<Element>(children);
  for (const child of [...parent.children]) if (!wanted.has(child)) child.remove();
  let next = parent.firstElementChild;
  for (const child of children) {
    if (child === next) next = next.nextElementSibling;
    else parent.insertBefore(child, next);
  }
  const hasLostFocus = focused !== document.activeElement && focused && parent.contains(focused);
  if (hasLostFocus && focused instanceof HTMLElement) focused.focus({ preventScroll: true });
}
