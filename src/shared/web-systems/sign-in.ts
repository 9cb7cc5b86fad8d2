const SIGN_IN_WORD = "log[-_]?in|sign[-_]?in|auth|sso";
export const SIGN_IN_PATH = new RegExp(
  `(?:^|[/_-])(?:${SIGN_IN_WORD})(?:$|[/_.;-])|/oauth2?(?:$|/(?!callback))`,
  "i",
);
const PASSWORD_FIELDS = /<input\b[^<>]*\stype\s*=\s*["']?password\b/gi;

/** By its path or its route behind "#": "/user/login.do" and "/#/sign-in" do, "/authorize" does not. */
export function looksLikeLoginUrl(url: string): boolean {
  if (!URL.canParse(url)) return new RegExp(SIGN_IN_WORD, "i").test(url);
  const { pathname, hash } = new URL(url);
  return SIGN_IN_PATH.test(pathname) || SIGN_IN_PATH.test(hash.replace(/^#|\?.*/g, ""));
}

/** Whether an HTML text has a field for a password. */
export function hasPasswordField(html: string): boolean {
  return html.search(PASSWORD_FIELDS) >= 0;
}

/** One password field: a form that sets or changes a password has two or three. */
export function looksLikeLoginPage(html: string): boolean {
  return html.match(PASSWORD_FIELDS)?.length === 1;
}
