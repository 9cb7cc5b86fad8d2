import type { ShellSchemes } from "../../shell/index.ts";
import type { FileChannelContext } from "../channels/index.ts";

/** Addresses of stored and local media: the page shows none yet. */
export function installMediaSchemes(_schemes: ShellSchemes): void {
  // Unknown addresses are answered by the shell itself.
}

/** A generated file that was moved is not found again. */
export const inspectLocalMediaPath: FileChannelContext["inspectLocalMediaPath"] = () => ({
  ok: false,
  error: "NOT_FOUND",
});
