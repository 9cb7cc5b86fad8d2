export { collectCharacterWorldsForExport, previewCharacterWorlds } from "./collect.ts";
export { importCharacterWorldsPack } from "./import.ts";
export { assertFitsPack, packCharacterWorldsSection, unpackCharacterWorldsSection } from "./section.ts";
