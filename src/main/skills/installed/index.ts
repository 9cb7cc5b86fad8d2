export * from "./installed-skills.ts";
export * from "./state.ts";
