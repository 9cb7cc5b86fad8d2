import "./styles/blocks.css";
import "./texts/index.ts";

export { redrawFile, renderResultBlocks, setCharacterCardRenderer } from "./result-blocks.ts";
