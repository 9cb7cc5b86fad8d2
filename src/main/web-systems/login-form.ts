import { formsIn, joinUrl, tagsIn } from "../../shared/web-systems/index.ts";

interface FilledForm {
  readonly url: string;
  readonly body: string;
}

const TEXT_TYPES = [undefined, "text", "email", "tel"];

/**
 * The form in which a page asks for a login, filled in as a browser would send it, with the token that many systems
 * want back. Null without one, and for a form that only the page's script can send.
 */
export function fillLoginForm(
  html: string,
  pageUrl: string,
  login: { readonly username: string; readonly password: string },
): FilledForm | null {
  for (const form of formsIn(html)) {
    const [head] = tagsIn(form, "form");
    const inputs = tagsIn(form, "input").map((tag) => ({
      name: tag.get("name") ?? "",
      type: tag.get("type")?.toLowerCase(),
      value: tag.get("value") ?? "",
    }));
    // One that sets a new password has several.
    const [password, another] = inputs.filter(({ type }) => type === "password");
    if (!password?.name || another || head?.get("method")?.toLowerCase() !== "post") continue;
    const before = inputs.slice(0, inputs.indexOf(password));
    const username = before.findLast(({ name, type }) => name && TEXT_TYPES.includes(type));
    if (!username) continue;
    const button = inputs.find(({ name, type }) => name && type === "submit");
    const kept = inputs.filter((input) => input.type === "hidden" && input.name);
    const body = new URLSearchParams();
    for (const { name, value } of [...kept, ...(button ? [button] : [])]) body.append(name, value);
    body.append(username.name, login.username);
    body.append(password.name, login.password);
    return { url: joinUrl(pageUrl, head.get("action") ?? "") || pageUrl, body: body.toString() };
  }
  return null;
}
