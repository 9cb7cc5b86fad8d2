/*
 * Hands over program.ts as a deferred import, not a static one.
 */
import { loadAtFirstCall } from "../first-call.ts";

await loadAtFirstCall(import.meta.url, () => import("./program.ts"));
