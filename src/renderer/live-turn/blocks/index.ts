import "./styles/blocks.css";
import "./texts/index.ts";

export {
  hidePrivateFiles,
  redrawFile,
  renderResultBlocks,
  setCharacterCardRenderer,
} from "./result-blocks.ts";
