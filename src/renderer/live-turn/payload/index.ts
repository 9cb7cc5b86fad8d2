import "./styles/payload.css";
import "./texts/index.ts";

export { renderGeneratedMedia } from "./media-view.ts";
export { appendToolPayloadDetail, type PayloadOptions } from "./payload-view.ts";
export * from "./reading.ts";
