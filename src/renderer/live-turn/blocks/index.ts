import "./styles/blocks.css";
import "./texts/index.ts";

export { renderResultBlocks, setCharacterCardRenderer } from "./result-blocks.ts";
