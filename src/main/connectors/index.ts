export { createConnectorBridge } from "./bridge.ts";
export { type ConnectorStore, createConnectorStore } from "./playbooks/playbook-store.ts";
export { SendApprovals } from "./send-approvals.ts";
