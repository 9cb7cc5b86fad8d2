import { guard } from "lit-html/directives/guard.js";
import { icon } from "../../base/index.ts";

/** An icon in a template. It stays the same element: one that is replaced under a pressed mouse costs the click. */
export const drawIcon = (drawing: string): unknown => guard([drawing], () => icon(drawing));
