import { isUrl } from "../addresses/index.ts";
import { formsIn, tagsIn } from "./html-tags.ts";
import { isSignOutUrl } from "./words.ts";

const SIGN_IN_WORD = "log[-_]?in|sign[-_]?in|auth|sso";
export const SIGN_IN_PATH = new RegExp(
  `(?:^|[/_-])(?:${SIGN_IN_WORD})(?:$|[/_.;-])|/oauth2?(?:$|/(?!callback))`,
  "i",
);

/** By its path or its route behind "#": "/user/login.do" and "/#/sign-in" do, "/authorize" does not. */
export function looksLikeLoginUrl(url: string): boolean {
  if (!isUrl(url)) return new RegExp(SIGN_IN_WORD, "i").test(url);
  const { pathname, hash } = new URL(url);
  return SIGN_IN_PATH.test(pathname) || SIGN_IN_PATH.test(hash.replace(/^#|\?.*/g, ""));
}

/** What a sign-in form has beside the name and the password. */
const BESIDE_LOGIN = /^(?:hidden|checkbox|submit|button|image|reset)$/i;
const CODE_FIELD = /captcha|code|verif/i;

/**
 * A form with one password field, and at most one more for the name. A form that changes a password has two or three
 * such fields, one that edits a user has more of the others, and only a page inside the system can be signed out from.
 */
export function looksLikeLoginPage(html: string): boolean {
  const asksForLogin = formsIn(html).some((form) => {
    const inputs = tagsIn(form, "input").filter((tag) => !BESIDE_LOGIN.test(tag.get("type") ?? ""));
    const others = inputs.filter((tag) => tag.get("type")?.toLowerCase() !== "password");
    const names = others.filter((tag) => !CODE_FIELD.test(tag.get("name") ?? tag.get("id") ?? ""));
    return inputs.length - others.length === 1 && names.length <= 1;
  });
  const addresses = [...tagsIn(html, "a"), ...tagsIn(html, "form")].map(
    (tag) => tag.get("href") ?? tag.get("action"),
  );
  return asksForLogin && !addresses.some((url) => url && isSignOutUrl(url));
}
