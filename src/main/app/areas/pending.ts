import type { Application } from "../application.ts";

/** Starts and stops of the areas that are not built yet. Each moves into the wiring file of its area. */
export function wirePendingAreas({ lifeCycle }: Application): void {
}
