export { drawUpdateSection } from "./about-section.ts";
export { refreshUpdateSettings } from "./actions.ts";
export { initUpdateSettings } from "./init-updates.ts";
export { onUpdateChange } from "./shown-state.ts";
