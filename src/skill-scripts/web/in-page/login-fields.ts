export const LOGIN_FIELD = "data-tovix-login";

/**
 * Marks what a person would fill in and press to sign in, as "name", "password" and "button-0" onwards. "waiting" while the
 * page shows no password field yet, and "more" when it asks for more than a name and a password, such as a code. Runs
 * inside the page, so it can name nothing of this module.
 */
export function markLogin(mark: string): "waiting" | "more" | "ready" {
  const isShown = (element: Element) =>
    element.checkVisibility({ visibilityProperty: true }) && element.getClientRects().length > 0;
  const isBefore = (one: Element, other: Element) =>
    (one.compareDocumentPosition(other) & Node.DOCUMENT_POSITION_FOLLOWING) !== 0;
  const inputs = [...document.querySelectorAll("input")].filter(isShown);
  const [password, another] = inputs.filter(({ type }) => type === "password");
  if (!password) return "waiting";
  const texts = inputs.filter(({ type }) => ["text", "email", "tel", "number"].includes(type));
  const name = texts.findLast((text) => isBefore(text, password));
  if (another || !name) return "more";
  let around: Element = password;
  while (!around.contains(name)) around = around.parentElement ?? document.body;
  const holdsCode = (text: Element) =>
    text !== name && (around.contains(text) || password.form?.contains(text));
  if (texts.some(holdsCode)) return "more";

  const isPressable = (element: Element) =>
    isShown(element) &&
    isBefore(password, element) &&
    !element.querySelector("input") &&
    !element.closest("label") &&
    (element.matches(
      "button, [role=button], [onclick], input:is([type=submit], [type=button], [type=image])",
    ) ||
      getComputedStyle(element).cursor === "pointer");
  const pressable = [...document.body.querySelectorAll("*")].filter(isPressable);
  const outermost = pressable.filter(
    (one) => !pressable.some((other) => other !== one && other.contains(one)),
  );
  // "Forgot your password?" is mostly a link, and often stands before the button.
  const ranked = [
    ...outermost.filter((one) => one.matches("button, input, [role=button]")),
    ...outermost.filter((one) => !one.matches("button, input, [role=button], a")),
    ...outermost.filter((one) => one.matches("a:not([role=button])")),
  ];
  name.setAttribute(mark, "name");
  password.setAttribute(mark, "password");
  for (const [at, button] of ranked.entries()) button.setAttribute(mark, `button-${at}`);
  return "ready";
}
