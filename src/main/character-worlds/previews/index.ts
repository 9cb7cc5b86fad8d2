export { CharacterPreviewStore } from "./preview-store.ts";
