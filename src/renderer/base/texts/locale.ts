import { fillPlaceholders, LOCALES, type Locale } from "../../../shared/locales/index.ts";
import { firstNames } from "../../../shared/values/index.ts";
import { client } from "../client.ts";
import { createLatest } from "../latest.ts";
import { eachIsolated, hasArabic, isolated, isolatedPath } from "./direction.ts";

export type TextTable = Readonly<Record<string, string>>;
type Loader = () => Promise<{ default: TextTable }>;

/** The texts of one area. English comes with the page, since it stands in for whatever is missing. */
export interface AreaTexts {
  en: TextTable;
  "zh-CN": Loader;
  ar: Loader;
}

/** Known from the last run, so that the page need not wait for the main process to speak the right language. */
export const LOCALE_STORAGE_KEY = "tovix.lastLocale";
const FALLBACK: Locale = "en";

const areas: AreaTexts[] = [];
const listeners = new Set<(locale: Locale) => void>();
const changes = createLatest();

let locale: Locale = FALLBACK;
let english: TextTable = {};
let table: TextTable = {};
/** False until a locale was applied to the document. */
let isApplied = false;

/** Each area registers its texts once, when its modules are loaded and before the page starts. */
export function registerTexts(texts: AreaTexts): void {
  areas.push(texts);
  english = { ...english, ...texts.en };
}

/** For an area whose modules were loaded after the start: brings its texts into the current language. */
export async function loadLateTexts(): Promise<void> {
  const id = locale;
  const loaded = await load(id);
  if (id === locale) table = loaded;
}

/** A record's own entry: an id or a key may be any text, "constructor" included. */
function own<Value>(record: Readonly<Record<string, Value>>, key: string): Value | undefined {
  return Object.hasOwn(record, key) ? record[key] : undefined;
}

/** The text of a key in the current language, else in English, else the key itself. */
export function t(key: string, values?: Readonly<Record<string, unknown>>): string {
  const text = own(table, key) ?? own(english, key) ?? key;
  return values ? fillPlaceholders(text, eachIsolated(values, isRtl())) : text;
}

/** For a sentence: the first names of a list, each in its own direction where that may differ. */
export function tellNames(names: readonly string[], most?: number): string {
  return firstNames(isRtl() || names.some(hasArabic) ? names.map(isolatedPath) : names, most);
}

/** What stands side by side, as a title and its time: each in its own direction where that may differ. */
export const tellSideBySide = (parts: readonly string[]): string =>
  (isRtl() || parts.some(hasArabic) ? parts.map(isolated) : parts).join(" · ");

export const hasText = (key: string): boolean => t(key) !== key;
export const getLocale = (): Locale => locale;
export const isRtl = (): boolean => locale === "ar";

/**
 * For dates and times: the interface's language as it is written where the user lives. "en" alone is American, so that
 * someone in Norwich would read 4/1 as the fourth of January. Digits and calendar stay those of our texts.
 */
export function getDateLocale(): string {
  const { region } = new Intl.Locale(navigator.language);
  const { language, script } = new Intl.Locale(locale).maximize();
  const written = new Intl.Locale(language, { script, region }).minimize();
  return new Intl.Locale(written, { calendar: "gregory", numberingSystem: "latn" }).toString();
}

/** Calls the listener after every change of language. Answers a function that removes it. */
export function onLocaleChange(listener: (locale: Locale) => void): () => void {
  listeners.add(listener);
  return () => listeners.delete(listener);
}

async function load(id: Locale): Promise<TextTable> {
  const tables = await Promise.all(
    areas.map((texts) => (id === "en" ? texts.en : texts[id]().then((module) => module.default))),
  );
  // An area may have joined meanwhile.
  return tables.length < areas.length ? load(id) : Object.assign({}, ...tables);
}

const normalize = (id: unknown): Locale => LOCALES.find((known) => known === id) ?? FALLBACK;

/**
 * Switches the language and answers the one that now holds; an unknown one gives English. Of two changes in a
 * row the later one wins, however long its texts take. Fails when they cannot be loaded, and then changes nothing.
 */
export async function setLocale(wanted: string, options: { persist?: boolean } = {}): Promise<Locale> {
  const id = normalize(wanted);
  const isCurrent = changes.begin();
  if (id === locale && isApplied) {
    applyToDocument();
    return id;
  }
  const loaded = await load(id).catch((cause: unknown) => {
    throw new Error(`Failed to load locale: ${id}`, { cause });
  });
  if (!isCurrent()) return locale;
  locale = id;
  table = loaded;
  applyToDocument();
  await remember(id, options.persist ?? true);
  announce(id);
  return id;
}

async function remember(id: Locale, persist: boolean): Promise<void> {
  try {
    localStorage.setItem(LOCALE_STORAGE_KEY, id);
    if (persist) await client.setLocale(id);
  } catch (error) {
    console.error("[i18n] the language could not be saved:", error);
  }
}

function announce(id: Locale): void {
  for (const listener of [...listeners]) {
    try {
      listener(id);
    } catch (error) {
      console.error("[i18n] localechange listener failed:", error);
    }
  }
}

function applyToDocument(): void {
  isApplied = true;
  const root = document.documentElement;
  root.lang = locale;
  root.dir = isRtl() ? "rtl" : "ltr";
  root.dataset.locale = locale;
  document.body.classList.toggle("locale-ar", locale === "ar");
  applyDomI18n();
}

/** Writes the texts of all marked elements of the page, and the window's title. */
export function applyDomI18n(): void {
  const label = (mark: string, write: (element: HTMLElement, text: string) => void) => {
    for (const element of document.querySelectorAll<HTMLElement>(`[${mark}]`)) {
      const key = element.getAttribute(mark);
      if (key) write(element, t(key));
    }
  };
  label("data-i18n", (element, text) => {
    element.textContent = text;
  });
  label("data-i18n-placeholder", (element, text) => {
    if ("placeholder" in element) element.placeholder = text;
  });
  label("data-i18n-title", (element, text) => {
    const { shortcut } = element.dataset;
    element.title = shortcut ? `${text} (${shortcut})` : text;
  });
  label("data-i18n-aria-label", (element, text) => element.setAttribute("aria-label", text));
  document.title = t("app.title");
}

async function savedLocale(): Promise<Locale | null> {
  try {
    const answer = await client.getLocale();
    return answer.ok ? (LOCALES.find((known) => known === answer.locale) ?? null) : null;
  } catch {
    return null;
  }
}

function lastLocale(): Locale | null {
  try {
    return LOCALES.find((known) => known === localStorage.getItem(LOCALE_STORAGE_KEY)) ?? null;
  } catch {
    return null;
  }
}

const start = (id: Locale): Promise<Locale> =>
  setLocale(id, { persist: false }).catch((error: unknown) => {
    console.error("[i18n] English stands in:", error);
    return setLocale(FALLBACK, { persist: false });
  });

/** Applies the language of the last run at once, and the saved one where the two differ. */
export async function initI18n(): Promise<void> {
  const last = lastLocale();
  if (!last) {
    await start((await savedLocale()) ?? FALLBACK);
    return;
  }
  await start(last);
  const isUnchanged = changes.begin();
  void savedLocale().then((saved) => {
    if (saved && saved !== locale && isUnchanged()) void start(saved);
  });
}
