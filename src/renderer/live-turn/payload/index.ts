import "./styles/payload.css";
import "./texts/index.ts";

export { renderGeneratedMedia } from "./media-view.ts";
export { appendToolPayloadDetail } from "./payload-view.ts";
export * from "./reading.ts";
