import type { ScanPageRecord } from "../../model/index.ts";
import { endsInSignIn } from "../common/addresses.ts";
import type { ReadPage } from "./page-record.ts";
import { SIGN_IN_FIELD_WORD, WALL_WORD } from "./vocabulary.ts";

export const SIGN_IN_ROUTE = "The saved session resolved to a login/authentication route.";
/** The weakest sign: any form with a "required" field for a "user" has it. */
export const SIGN_IN_WORDING = "The page content looks like a login or expired-session wall.";

/** Why the page looks as if it asked the user to sign in. Empty when it does not. */
export function detectAuthWall({
  record,
  showsPasswordField,
  followUpUrls,
}: Pick<ReadPage, "record" | "showsPasswordField" | "followUpUrls">): string {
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
  if (endsInSignIn(record.url) && (hasWallWord || hasFieldWord)) return SIGN_IN_ROUTE;
  // A sign-in page loads data as well, but has little to click.
  const isBusy = networkContracts.length > 0 && followUpUrls.length + record.buttons.length >= 10;
  const isApplication = record.tables.length > 0 || record.navItems.length >= 3 || isBusy;
  return hasWallWord && hasFieldWord && !isApplication ? SIGN_IN_WORDING : "";
}

/** Why a scan that has read only these pages has learned nothing of the system. Empty when it has learned something. */
export function whyNothingLearned(pages: readonly ScanPageRecord[]): string {
  const isSignIn = (record: ScanPageRecord) => {
    const showsPasswordField = record.inputs.some(({ type }) => type === "password");
    const isApplication = record.tables.length > 0 || record.navItems.length >= 3;
    return (
      !isApplication &&
      detectAuthWall({ record, showsPasswordField, followUpUrls: record.links.map(({ url }) => url) }) !== ""
    );
  };
  if (pages.every(isSignIn)) return "AUTH_NOT_RESTORED: The system has shown nothing but its sign-in page.";
  const [only, second] = pages;
  const isBare =
    only &&
    !second &&
    [only.tables, only.forms, only.navItems, only.links].every((list) => list.length === 0);
  return isBare ? "NOTHING_LEARNED: Only one page could be read, without any list, form or menu." : "";
}
