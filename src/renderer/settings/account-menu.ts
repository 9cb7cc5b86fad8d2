import help from "lucide-static/icons/circle-help.svg?raw";
import gear from "lucide-static/icons/settings.svg?raw";
import smartphone from "lucide-static/icons/smartphone.svg?raw";
import user from "lucide-static/icons/user.svg?raw";
import {
  client,
  createLatest,
  el,
  icon,
  type MenuEntry,
  onLocaleChange,
  pageElement,
  t,
  toggleMenu,
} from "../base/index.ts";
import type { AppPolicy } from "./app-policy.ts";
import { maskPhone, phoneMonogram, phoneOf } from "./phone-number.ts";

/** The button that shows who is signed in, and its menu. Answers how to read the account anew. */
export function initAccountMenu(
  policy: AppPolicy,
  openSettingsPage: (pageId?: string) => void,
): () => Promise<void> {
  const button = pageElement("accountMenuBtn", HTMLButtonElement);
  const avatar = el("span", "account-avatar", { id: "accountMenuAvatar", "aria-hidden": true });
  const name = el("bdi", "account-name", { id: "accountMenuName" });
  const sub = el("span", "account-sub", { id: "accountMenuSub" });
  button.replaceChildren(avatar, name, sub);

  const reads = createLatest();
  /** Null while nobody is signed in. */
  let phone: string | null = null;
  let hasEnded = false;
  const draw = () => {
    [name.textContent, sub.textContent] = linesOf(policy.accountFeatureEnabled(), phone, hasEnded);
    const monogram = phoneMonogram(phone ?? "");
    avatar.replaceChildren(monogram || icon(user));
    avatar.classList.toggle("is-signed-in", monogram !== "");
    button.title = t("account.menu.title");
  };
  const refreshAccountMenu = async () => {
    const isCurrent = reads.begin();
    const status = policy.accountFeatureEnabled() ? await client.getAccountStatus().catch(() => null) : null;
    if (!isCurrent()) return;
    phone = status?.ok && status.loggedIn ? phoneOf(status) : null;
    hasEnded = Boolean(status?.ok && status.hasEnded);
    draw();
  };

  button.addEventListener("click", () => {
    const entry = (label: string, drawing: string, pageId?: string): MenuEntry => ({
      label: t(label),
      icon: drawing,
      run: () => openSettingsPage(pageId),
    });
    const ofService = [
      ...(policy.accountFeatureEnabled() ? [entry("account.menu.account", user, "account")] : []),
      ...(policy.isOn("mobile") ? [entry("account.menu.mobile", smartphone, "mobile")] : []),
    ];
    const entries: MenuEntry[] = [
      ...ofService,
      ...(ofService.length > 0 ? (["separator"] as const) : []),
      entry("sidebar.settings", gear),
      entry("settings.nav.help", help, "help"),
    ];
    if (toggleMenu(button, entries, { side: "above", label: t("account.menu.title") }))
      void policy.refreshAppPolicy().then(refreshAccountMenu);
  });
  onLocaleChange(draw);
  draw();
  return refreshAccountMenu;
}

function linesOf(hasAccounts: boolean, phone: string | null, hasEnded: boolean): [name: string, sub: string] {
  if (!hasAccounts) return [t("account.menu.quickMenu"), t("account.menu.quickHint")];
  if (phone === null && hasEnded) return [t("account.menu.ended"), t("account.menu.signInAgain")];
  if (phone === null) return [t("account.menu.signedOut"), t("account.menu.signInHint")];
  return [maskPhone(phone) || t("account.menu.signedIn"), t("account.menu.signedIn")];
}
