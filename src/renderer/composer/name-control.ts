import { t } from "../base/index.ts";

/** Names a button, with marks that keep its texts right through a change of language. */
export function nameControl(button: HTMLElement, name: string, hint = name): void {
  const { i18nAriaLabel, i18nTitle } = button.dataset;
  if (i18nAriaLabel === name && i18nTitle === hint && button.title === t(hint)) return;
  button.dataset.i18nAriaLabel = name;
  button.dataset.i18nTitle = hint;
  button.setAttribute("aria-label", t(name));
  button.title = t(hint);
}
