/**
 * Which part of the source may import which.
 *
 * The main process is a house of floors: an area imports areas of lower floors only, through their
 * `index.ts`. Neighbours on one floor reach each other through interfaces that the composition root fills in.
 * Files never import each other in a circle (type-only imports do not count for circles, they vanish in the build).
 */
export const MAIN_FLOORS = [
  ["base", "config", "preferences", "secrets", "tools", "engine-text", "words"],
  ["store"],
  [
    "projects",
    "sessions",
    "identity",
    "runtime-identity",
    "process-jobs",
    "service",
    "documents",
    "media",
    "files",
    "runtime-packs",
    "legal-kb",
  ],
  ["models", "memory", "skills", "capabilities", "character-worlds", "workspace", "mail", "hooks"],
  ["evidence"],
  ["tasks", "context"],
  ["runtime"],
  ["turn", "conversation", "checkpoints"],
  ["schedules", "long-tasks", "connectors", "phone", "voice", "web-systems", "updates", "usage", "support"],
  ["channels", "control"],
  ["app", "migration"],
];

/** Within the ground floor these come first: everything else on it may use them. */
export const GROUND_ORDER = [
  ["base", "config"],
  ["tools", "engine-text", "secrets", "preferences", "words"],
];

export const PAGE_FLOORS = [
  ["base"],
  ["content"],
  ["live-turn"],
  ["conversation"],
  ["composer"],
  ["workspaces", "tasks", "settings", "characters"],
  ["start"],
];

/** The folders of `src/`. Each may import `shared/`, and beyond that what its test allows. */
export const ROOMS = {
  shared: () => false,
  shell: () => false,
  bridge: (to) => to.startsWith("src/shell/page/"),
  main: (to, _typeOnly, from) =>
    (to.startsWith("src/shell/") && !to.startsWith("src/shell/page/")) ||
    // Only the composition root knows which service is in use.
    (to.startsWith("src/local-service/") && from.startsWith("src/main/app/")),
  renderer: (to, typeOnly) => typeOnly && to.startsWith("src/bridge/"),
  "engine-plugins": () => false,
  "skill-scripts": () => false,
  "local-service": (to) => MAIN_FLOORS[0].some((area) => to.startsWith(`src/main/${area}/`)),
  sdk: () => false,
};

/** The tool servers in `main/mcp/` run as children of the engine, and may use this many floors. */
export const TOOL_SERVER_FLOORS = 6;

/** Files beside an area's `index.ts` that others may import. */
export const SIDE_ENTRANCES = [
  // For the main process, which needs every language at once. The page loads one at a time.
  "src/shared/texts/all-languages.ts",
  "src/shell/page/index.ts",
  // For main/base, which is loaded before the shell and by processes that have none.
  "src/shell/loopback/index.ts",
  // For the runtime packs, which the tool broker loads too: the window's browser counts as one of them.
  "src/shell/browser/find-browser.ts",
  // For what every send and turn needs of the characters, whose library is loaded at its first use.
  "src/main/character-worlds/drafts/index.ts",
  // For the tool broker, which writes drafts and needs neither the catalogue nor the import of cards.
  "src/main/character-worlds/authoring/index.ts",
  // For the extractor of documents, whose process starts anew for each file and needs nothing else of base/.
  "src/main/base/attached-files.ts",
  "src/main/base/mail-parser.ts",
  "src/main/base/mail-words.ts",
  "src/main/base/decode-text.ts",
  "src/main/base/zip-archive.ts",
  "src/main/base/process-tree.ts",
  "src/main/base/small-signs.ts",
  // For the boot script, which runs before the first paint and must not bring the whole of base/.
  "src/renderer/base/appearance.ts",
];
