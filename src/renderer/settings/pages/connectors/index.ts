/*
 * Builds the mail page from the stored accounts, their rows and the form, and declares it beside
 * the page of web logins under one item. Rows and form share one stored list: both read their
 * accounts from it and reload it after a change. The rows hand an account to the form, and the
 * form has its tests run by the rows.
 */
import { html } from "lit-html";
import plug from "lucide-static/icons/plug.svg?raw";
import type { PublicMailAccount } from "../../../../shared/channels/index.ts";
import { client, t } from "../../../base/index.ts";
import { lead } from "../../sheet/controls.ts";
import type { PageContext, PageView, SettingsPage } from "../../sheet/page.ts";
import { createStored } from "../../sheet/stored.ts";
import { createAccountForm } from "./account-form.ts";
import { createAccountList } from "./account-list.ts";
import { createWebLogins } from "./web-logins.ts";
import "./connectors.css";
import "./texts/index.ts";

const place = { item: "connectors", group: "assistant", icon: plug } as const;

export const mailPage: SettingsPage = { ...place, id: "mail", opensItem: true, create };
export const webLoginsPage: SettingsPage = { ...place, id: "webLogins", create: createWebLogins };

function create(context: PageContext): PageView {
  const stored = createStored<{ accounts: PublicMailAccount[] }>(context, client.listMailAccounts);
  const surroundings = { redraw: context.redraw, reloadAccounts: stored.refresh };
  // `form` is declared only below, so it must be looked up at the click; passing `form.change`
  // itself would throw here.
  const list = createAccountList({ ...surroundings, change: (account) => form.change(account) });
  const form = createAccountForm({
    ...surroundings,
    test: list.test,
    // Read anew at each call, so that a reload is seen; empty until the first answer.
    accounts: () => stored.value?.accounts ?? [],
  });
  return {
    refresh: stored.refresh,
    draw: () => html`${lead(t("settings.connectorsDesc"))}
      <h4>${t("settings.connectors.accounts")}</h4>
      ${stored.draw(({ accounts }) => list.draw(accounts))}
      <h4>${t("settings.connectors.mailTitle")}</h4>
      ${form.draw()}`,
  };
}
