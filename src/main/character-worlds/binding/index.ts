export {
  normalizeConversationConfig,
  projectCharacterCardConfig,
} from "./conversation-config.ts";
export { type CommittedBinding, withoutConfig } from "./envelope.ts";
export { bindingProjections } from "./projections.ts";
export { type NextBinding, SessionBindings } from "./session-bindings.ts";
