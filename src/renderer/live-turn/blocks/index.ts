import "./styles/blocks.css";
import "./texts/index.ts";

export { renderResultBlocks } from "./result-blocks.ts";
