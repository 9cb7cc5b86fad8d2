import { html, nothing } from "lit-html";
import user from "lucide-static/icons/user.svg?raw";
import type { AccountStatus, RestingTasks } from "../../../../shared/channels/index.ts";
import { client, refusalSentence, restingTaskNotes, showToast, t } from "../../../base/index.ts";
import { phoneOf } from "../../phone-number.ts";
import { button, note, type Status, statusLine } from "../../sheet/controls.ts";
import type { PageContext, PageView, SettingsPage } from "../../sheet/page.ts";
import { createStored } from "../../sheet/stored.ts";
import { createOrganizations } from "./organizations.ts";
import { createSignIn } from "./sign-in.ts";
import "./texts/index.ts";

export const accountPage: SettingsPage = {
  id: "account",
  group: "support",
  icon: user,
  isOffered: (policy) => policy.accountFeatureEnabled(),
  create,
};

function create(context: PageContext): PageView {
  const account = createStored<AccountStatus>(context, client.getAccountStatus);
  const organizations = createOrganizations(context);
  // The service may end the sign-in while the page is open.
  client.onPrincipalChanged(() => void account.refresh());
  let status: Status | null = null;
  let isSigningOut = false;
  let resting: RestingTasks = { ofDevice: 0, ofAccounts: 0 };

  const tell = (next: Status | null) => {
    status = next;
    context.redraw();
  };
  async function refreshAccountSettings(): Promise<void> {
    await Promise.all([account.refresh(), countRestingTasks()]);
    if (account.value?.loggedIn) void organizations.load();
    else organizations.forget();
  }
  async function countRestingTasks(): Promise<void> {
    const answer = await client.listScheduledTasks({ sessionId: null, projectId: null }).catch(() => null);
    if (answer?.ok) resting = answer.resting;
    context.redraw();
  }
  /** Another account has other models. */
  async function afterAccountChange(): Promise<void> {
    organizations.forget();
    context.onModelsChanged();
    await Promise.all([account.refresh(), countRestingTasks(), context.refreshAccountMenu()]);
    context.refreshPages();
  }
  const signIn = createSignIn(context, tell, async (hasModels) => {
    await afterAccountChange();
    if (hasModels) tell({ kind: "success", text: () => t("settings.accountLoginDone") });
    else tell({ kind: "warning", text: () => t("settings.accountLoginNoModels") });
    showToast(t("settings.accountLoginDone"), "success");
  });
  async function signOut(): Promise<void> {
    isSigningOut = true;
    tell(null);
    const answer = await client.logoutAccount();
    await afterAccountChange();
    isSigningOut = false;
    if (answer.ok) tell({ kind: "success", text: () => t("settings.accountLoggedOut") });
    else tell({ kind: "error", text: () => refusalSentence(answer, t("settings.accountLogoutFailed")) });
  }

  const draw = (stands: AccountStatus) => {
    const { loggedIn } = stands;
    // Among words that run from the right, the plus sign would stand behind the number.
    const phone = `\u2066${phoneOf(stands)}\u2069`;
    const leave = { id: "accountLogoutBtn", label: t("settings.accountLogout"), onClick: signOut };
    return html`<div class="settings-card">
      <div class="settings-row">
        <div>
          <h4>${t(loggedIn ? "settings.accountSignedInTitle" : "settings.accountLoginTitle")}</h4>
          ${note(t(loggedIn ? "settings.accountSignedInHint" : "settings.accountLoginHint"))}
        </div>
        <span id="accountStatusText" class="settings-pill ${loggedIn ? "is-on" : ""}"
          >${loggedIn ? t("settings.accountLoggedIn", { phone }) : t("settings.accountLoggedOut")}</span>
        ${loggedIn ? button({ ...leave, busy: isSigningOut }) : nothing}
      </div>
      ${restingTaskNotes(resting).map((text) => note(text))}
      ${loggedIn ? organizations.draw() : signIn.draw()}
    </div>`;
  };
  return {
    refresh: refreshAccountSettings,
    draw: () => html`${account.draw(draw)}${statusLine("accountFormStatus", status)}`,
  };
}
