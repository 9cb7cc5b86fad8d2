/*
 * Gathers what the update tests call, and installs the scripted client.
 */
import { push, stateOf } from "./scripted-main.ts";

export { render } from "lit-html";
export { initI18n } from "../../../base/index.ts";
export { drawUpdateSection, initUpdateSettings } from "../index.ts";
export { push, stateOf };
