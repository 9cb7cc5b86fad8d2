export * from "./agent-settings.ts";
export * from "./bundles.ts";
export {
  copiesMade,
  dropCopies,
  filesGivenTo,
  forgetCopies,
  keepCopiesPrivate,
  noteCopies,
  noteCopy,
  noteLeave,
  noteListed,
  originalsOf,
  type ReadingLeave,
  readingLeaves,
  shareCopies,
  writtenCopies,
} from "./copied-files.ts";
export * from "./edition.ts";
export * from "./engine-settings-keys.ts";
export { type BaseFolder, type HostFacts, hostFacts, setHostFacts } from "./host.ts";
export * from "./learned-web-systems.ts";
export * from "./paths.ts";
export * from "./product-environment.ts";
export { PROJECT_ROOT } from "./project-root.ts";
export * from "./runtime-packs.ts";
