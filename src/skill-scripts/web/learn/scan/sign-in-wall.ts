import { looksLikeLoginUrl } from "../../../../shared/web-systems/index.ts";
import type { ReadPage } from "./page-record.ts";
import { SIGN_IN_FIELD_WORD, WALL_WORD } from "./vocabulary.ts";

export const SIGN_IN_ROUTE = "The saved session resolved to a login/authentication route.";
/** The weakest sign: any form with a "required" field for a "user" has it. */
export const SIGN_IN_WORDING = "The page content looks like a login or expired-session wall.";

/** Why the page looks as if it asked the user to sign in. Empty when it does not. */
export function detectAuthWall({ record, showsPasswordField }: ReadPage): string {
  if (showsPasswordField) return "Saw a password field while scanning with a saved session.";
  const { title, textSample, headings, buttons, forms, inputs, networkContracts } = record;
  // A single page may show its menus to anyone.
  if (networkContracts.length > 0 && networkContracts.every(({ status }) => status === 401))
    return "Every request of the page was answered with 401.";
  const pageTexts = [
    title,
    textSample,
    ...[...headings, ...buttons].map(({ text }) => text),
    ...forms.map(({ label }) => label),
  ];
  const fieldTexts = inputs
    .filter(({ type }) => !["hidden", "password"].includes(type))
    .flatMap(({ label, name, type, placeholder, autocomplete }) => [
      label,
      name,
      type,
      placeholder,
      autocomplete,
    ]);
  const hasWallWord = WALL_WORD.test(pageTexts.join(" "));
  const hasFieldWord = SIGN_IN_FIELD_WORD.test(fieldTexts.join(" "));
  if (looksLikeLoginUrl(record.url) && (hasWallWord || hasFieldWord)) return SIGN_IN_ROUTE;
  const isApplication =
    record.tables.length > 0 || networkContracts.length > 0 || record.navItems.length >= 3;
  return hasWallWord && hasFieldWord && !isApplication ? SIGN_IN_WORDING : "";
}
