import "./styles/base.css";

export * from "./appearance.ts";
export * from "./client.ts";
export * from "./code-segments.ts";
export * from "./custom-select.ts";
export * from "./dialogs.ts";
export * from "./dom.ts";
export * from "./latest.ts";
export * from "./layers.ts";
export * from "./local-addresses.ts";
export * from "./panel-scroll.ts";
export * from "./popover.ts";
export * from "./proposals.ts";
export * from "./scroll-geometry.ts";
export * from "./shortcuts.ts";
export * from "./store.ts";
export * from "./texts/index.ts";
export * from "./toasts.ts";
