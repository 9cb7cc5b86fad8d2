export * from "./locale-settings.ts";
export * from "./notification-settings.ts";
export * from "./permission-modes.ts";
export * from "./sentences.ts";
