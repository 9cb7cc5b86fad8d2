export * from "./guide-texts.ts";
export * from "./personas.ts";
