/*
 * Draws the language picker, switches the running interface and then checks what was stored.
 * `setLocale` comes first; the answer of `client.getLocale` then tells whether the choice will
 * hold at the next start.
 */
import { LOCALES } from "../../../../shared/locales/index.ts";
import { client, createLatest, getLocale, setLocale, showToast, t } from "../../../base/index.ts";
import { row, select } from "../../sheet/controls.ts";
import type { PageContext, PageView } from "../../sheet/page.ts";

export function createLanguageSetting({ redraw }: PageContext): Required<Pick<PageView, "draw" | "refresh">> {
  const switches = createLatest();
  // The built-in list fills the picker until an answer brings its own.
  let supported: readonly string[] = LOCALES;

  /** Answers the language that the next start will have. */
  const refreshLocaleSelect = async (): Promise<string | null> => {
    const answer = await client.getLocale();
    if (!answer.ok) return null;
    supported = answer.supported ?? LOCALES;
    redraw();
    return answer.locale;
  };
  const onChange = async (locale: string) => {
    const isCurrent = switches.begin();
    try {
      await setLocale(locale);
    } catch (error) {
      console.error("[settings] the language could not be switched:", error);
      // The select still shows the refused pick; drawing again sets it back to `getLocale()`.
      redraw();
      showToast(t("toast.localeSwitchFailed"));
      return;
    }
    const saved = await refreshLocaleSelect();
    // A newer pick may have begun during the waits. Its locale would differ from this one, so this
    // call stays silent and leaves the message to the newer.
    if (!isCurrent()) return;
    // A failed reading gives null, which also ends in the warning.
    if (saved === locale) showToast(t("toast.localeSwitched"), "success");
    else showToast(t("toast.localeNotSaved"), "warning");
  };

  return {
    refresh: refreshLocaleSelect,
    draw() {
      const id = "localeSelect";
      const options = supported.map((value) => ({ value, label: t(`settings.language.${value}`) }));
      const control = select({ id, options, value: getLocale(), onChange });
      return row(id, t("settings.language"), t("settings.languageDesc"), control);
    },
  };
}
