/*
 * Connects the page's account requests to the service, and the engine to a fresh login. The
 * account handlers ask the feature policy first and, while accounts are off, give a refusal or a
 * neutral answer without calling the service's account methods; the service settings and the
 * connection test skip that question. A successful SMS login goes on to refresh the engine's
 * remote configuration, and the outcome travels beside the login's own answer.
 */
import { assistantMembers as members, type Refusal } from "../../shared/channels/index.ts";
import { errorMessage } from "../base/index.ts";
import type { EngineHost } from "../runtime/index.ts";
import type { Service } from "../service/index.ts";
import type { ChannelContext } from "./context.ts";
import { fields, serve, text } from "./serve.ts";

export interface ServiceChannelContext {
  readonly shell: Pick<ChannelContext["shell"], "channels">;
  readonly engine: Pick<EngineHost, "refreshRemoteConfigForSend" | "terminateIdleRunners">;
  readonly service: Service;
}

const CONFIG_AFTER_LOGIN_MS = 45_000;
const DISABLED: Refusal = { ok: false, error: "ACCOUNT_FEATURE_DISABLED" };

/** The account at the publisher's service, and the service itself. */
export function registerServiceChannels({
  shell: { channels },
  engine,
  service,
}: ServiceChannelContext): void {
  /** Asked at each call: the policy may change while the application runs. */
  function hasAccounts(): boolean {
    // Only an explicit false switches accounts off, so a flag that the policy leaves undefined
    // counts as on. Either flag at false is enough.
    const { account, accountLogin } = service.getClientPolicy().features;
    return account !== false && accountLogin !== false;
  }

  serve(channels, members.getAccountStatus, []).with(() =>
    hasAccounts() ? service.accountStatus() : { ok: true, loggedIn: false, disabled: true },
  );
  serve(channels, members.sendAccountSmsCode, [fields({ phone: text })]).with(({ phone }) =>
    hasAccounts() ? service.sendSmsCode(phone) : DISABLED,
  );
  serve(channels, members.loginAccountWithSms, [fields({ phone: text, code: text })]).with(async (input) => {
    if (!hasAccounts()) return DISABLED;
    const login = await service.loginWithSms(input);
    if (!login.ok) return login;
    // "CONFIG_REFRESH_FAILED" here gives ok: true with modelConfigReady: false, and the empty text
    // gives modelConfigReady: true.
    const modelConfigError = await takeAccountConfig(engine);
    return { ...login, modelConfigReady: !modelConfigError, modelConfigError };
  });
  serve(channels, members.logoutAccount, []).with(() => (hasAccounts() ? service.logout() : { ok: true }));

  serve(channels, members.fetchAccountOrganizations, []).with(() =>
    hasAccounts() ? service.fetchOrganizations() : DISABLED,
  );
  serve(channels, members.getCurrentOrganizationId, []).with(() => ({
    ok: true,
    organizationId: hasAccounts() ? service.getCurrentOrganizationId() : "",
  }));
  serve(channels, members.setCurrentOrganizationId, [text]).with((id) => {
    if (!hasAccounts()) return { ok: true, organizationId: "" };
    // Clearing or changing the organization needs a login, whereas reading it above does not.
    if (!service.accountStatus().loggedIn) return { ok: false, error: "ACCOUNT_LOGIN_REQUIRED" };
    return { ok: true, organizationId: service.setCurrentOrganizationId(id) };
  });

  serve(channels, members.getServiceSettings, []).with(() => service.getServiceSettings());
  serve(channels, members.testServiceConnection, []).with(() => service.testConnection());
}

/** Answers why the account's models are not ready, or the empty text. The sign-in stands either way. */
async function takeAccountConfig(engine: ServiceChannelContext["engine"]): Promise<string> {
  try {
    const refreshed = await engine.refreshRemoteConfigForSend({
      force: true,
      timeoutMs: CONFIG_AFTER_LOGIN_MS,
      repairManagedService: true,
      reason: "account_login",
    });
    // An empty error must not get through as it is, because the caller reads the empty text as
    // success.
    if (!refreshed.ok) return refreshed.error || "CONFIG_REFRESH_FAILED";
    // Reached only after a successful refresh; a failed one leaves the idle runners alone.
    engine.terminateIdleRunners();
    return "";
  } catch (error) {
    return errorMessage(error) || "CONFIG_REFRESH_FAILED";
  }
}
