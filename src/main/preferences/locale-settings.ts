import { LOCALES, type Locale } from "../../shared/locales/index.ts";
import { recordDocument } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";

export const DEFAULT_LOCALE: Locale = "en";

export interface LocaleOverview {
  locale: Locale;
  supported: readonly Locale[];
  defaultLocale: Locale;
  systemLocale: Locale;
}

const stored = recordDocument(() => userDataPath("app-preferences.json"));

let cached: Locale | undefined;
let readSystemLocale: () => string = () => "";

/** The main process names its source at start-up; script hosts have none and fall back to the default. */
export function bindSystemLocale(source: () => string): void {
  readSystemLocale = source;
}

/** What the operating system has set for this user, as a locale tag. */
export function operatingSystemLocale(): string {
  return Intl.DateTimeFormat().resolvedOptions().locale;
}

export function mapToSupportedLocale(tag: unknown): Locale {
  const text = String(tag ?? "")
    .trim()
    .toLowerCase();
  if (text.startsWith("zh")) return "zh-CN";
  return text.startsWith("ar") ? "ar" : DEFAULT_LOCALE;
}

export function detectSystemLocale(): Locale {
  return mapToSupportedLocale(readSystemLocale());
}

/** The language of the interface: chosen by the user, else taken from the operating system. */
export function getLocale(): Locale {
  cached ??= storedLocale() ?? detectSystemLocale();
  return cached;
}

/** Anything but one of the three ids chooses the default. Throws when the choice cannot be stored. */
export function setLocale(requested: unknown): { ok: true; locale: Locale } {
  const text = String(requested ?? "").trim();
  const locale = isSupported(text) ? text : DEFAULT_LOCALE;
  stored.write({ locale, localeUserSet: true });
  cached = locale;
  return { ok: true, locale };
}

export function listLocalesPublic(): LocaleOverview {
  return {
    locale: getLocale(),
    supported: LOCALES,
    defaultLocale: DEFAULT_LOCALE,
    systemLocale: detectSystemLocale(),
  };
}

function storedLocale(): Locale | undefined {
  const { locale } = stored.readOr({});
  return isSupported(locale) ? locale : undefined;
}

function isSupported(value: unknown): value is Locale {
  return LOCALES.some((locale) => locale === value);
}
