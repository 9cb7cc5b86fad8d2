export { createConnectorBridge } from "./bridge.ts";
export { type ConnectorStore, createConnectorStore } from "./playbooks/playbook-store.ts";
export type { WebLogins } from "./relogin.ts";
export { SendApprovals } from "./send-approvals.ts";
