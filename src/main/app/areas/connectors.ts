import { errorMessage, getLogger } from "../../base/index.ts";
import { registerConnectorHandlers } from "../../channels/index.ts";
import { createConnectorBridge, createConnectorStore, SendApprovals } from "../../connectors/index.ts";
import { createMail, createMailAccountStore } from "../../mail/index.ts";
import { webLogins } from "../../pending/web-systems.ts";
import type { EngineNeighbours } from "../../runtime/index.ts";
import type { Application } from "../application.ts";
import { askAboutMail } from "../ask-about-mail.ts";
import type { SecretsArea } from "./secrets.ts";
import type { ServiceArea } from "./service.ts";

export interface ConnectorsArea {
  readonly connectors: Pick<EngineNeighbours, "getConnectorBridgeEnvSync" | "approveSending">;
}

/** Comes before the engine, and so stops after it. */
export function wireConnectors(app: Application & SecretsArea & ServiceArea): ConnectorsArea {
  const { shell, lifeCycle } = app;
  const accounts = createMailAccountStore(app.secrets);
  const mail = createMail({
    accounts,
    fetch: app.service.proxyAwareFetch,
    openExternal: (url) => shell.system.openExternal(url),
  });
  const approvals = new SendApprovals();
  const bridge = createConnectorBridge({
    ...{ mail, webLogins, approvals },
    askUser: async (account, message) => !app.isWindowless() && askAboutMail(shell.dialogs, account, message),
  });

  /** Without an account there is no bridge, and without the bridge the engine starts no mail tool server. */
  async function followAccounts(): Promise<void> {
    try {
      if (accounts.listAccountsPublic().length) await bridge.ensureConnectorBridgeStarted();
      else await bridge.stopConnectorBridge();
    } catch (error) {
      getLogger("connector-bridge").warn(errorMessage(error));
    }
  }
  const playbooks = createConnectorStore();
  registerConnectorHandlers({ channels: shell.channels, mail, playbooks, onAccountsChanged: followAccounts });
  lifeCycle.when("wired", "connector bridge", followAccounts);
  lifeCycle.onStop("connector bridge", bridge.stopConnectorBridge);

  const { getConnectorBridgeEnvSync } = bridge;
  return { connectors: { getConnectorBridgeEnvSync, approveSending: (...card) => approvals.add(...card) } };
}
