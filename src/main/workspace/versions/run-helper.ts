/* The program of the process that `ProgramHelper` starts. It ends by itself once its parent is gone. */

import { type ProgramRun, runProgram } from "./run-program.ts";

process.on("message", async ({ id, run }: { id: number; run: ProgramRun }) => {
  const end = await runProgram(run);
  if (process.connected) process.send?.({ id, end });
});
