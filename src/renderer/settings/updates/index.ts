export { drawUpdateSection } from "./about-section.ts";
export { refreshUpdateSettings } from "./actions.ts";
export { initUpdates } from "./init-updates.ts";
export { onUpdateChange } from "./shown-state.ts";
