export { TurnFileChanges } from "./turn-file-changes.ts";
