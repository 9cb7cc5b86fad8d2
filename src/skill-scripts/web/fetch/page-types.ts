/*
 * Derives both types from what linkedom returns, so they follow the library.
 */
import type { parseHTML } from "linkedom";

export type Page = ReturnType<typeof parseHTML>["document"];
export type PageElement = NonNullable<ReturnType<Page["querySelector"]>>;
