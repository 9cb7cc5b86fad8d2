import "./styles/viewers.css";
import "./texts/index.ts";

export { renderHtmlBlock } from "./html-block.ts";
export { openImageViewer } from "./image-viewer.ts";
export { type MailPage, renderMailPage } from "./mail-page.ts";
export { openPdfViewer } from "./pdf/open-viewer.ts";
export { renderPdfBlock } from "./pdf/pdf-block.ts";
