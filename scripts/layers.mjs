/**
 * Which part of the source may import which.
 *
 * The main process is a house of floors: an area imports areas of lower floors only. Neighbours on one
 * floor reach each other through interfaces that the composition root fills in. Files never import each
 * other in a circle (type-only imports do not count for circles, they vanish in the build).
 */
export const MAIN_FLOORS = [
  ["base", "config", "preferences", "secrets", "tools", "engine-text"],
  ["store"],
  ["projects", "sessions", "identity", "service", "documents", "media", "files", "runtime-packs", "legal-kb"],
  [
    "models",
    "tasks",
    "evidence",
    "context",
    "memory",
    "skills",
    "capabilities",
    "character-worlds",
    "workspace",
    "mail",
  ],
  ["runtime", "hooks"],
  [
    "turn",
    "conversation",
    "checkpoints",
    "schedules",
    "long-tasks",
    "connectors",
    "phone",
    "voice",
    "web-systems",
    "updates",
    "usage",
    "support",
  ],
  ["channels", "control"],
  ["app", "migration"],
];

/** Within the ground floor these come first: everything else on it may use them. */
export const GROUND_ORDER = [
  ["base", "config"],
  ["tools", "engine-text", "secrets", "preferences"],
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
