export { importError } from "./errors.ts";
export {
  CharacterSourceAuthority,
  fingerprintMatches,
  type SourceFingerprint,
  type SourceSnapshot,
} from "./source-authority.ts";
export { CharacterImportWorkerPool } from "./worker-pool.ts";
export type { ImportedCard } from "./worker-protocol.ts";
