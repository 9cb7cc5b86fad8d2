export { profileOf } from "./compilation.ts";
export { compileCharacterContext } from "./compiler.ts";
export { isLongCard, passagesOf } from "./long-cards.ts";
export type {
  CardRevision,
  CompiledCharacterContext,
  CompilerInput,
  WorldBookInput,
} from "./records.ts";
