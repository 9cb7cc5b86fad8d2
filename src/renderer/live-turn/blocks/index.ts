import "./styles/blocks.css";
import "./texts/index.ts";

export { artifactBlocksFromArtifacts, mergeTurnResultBlocks as mergeResultBlocks } from "../view/index.ts";
export {
  type CharacterCardRenderer,
  type ResultBlockOptions,
  renderResultBlocks,
  setCharacterCardRenderer,
} from "./result-blocks.ts";
