/*
 * Runs a confined launch in a real shell and compares what the confining program and the job each
 * see of the same variable.
 */
import { execFileSync } from "node:child_process";
import { expect, it } from "vitest";
import { startOf } from "./environment.ts";

it("keeps the agent's variables from the programs that confine its job", () => {
  const through = ["/bin/sh", "-c", 'echo "outside: $LOADED"; exec "$@"', "sh"];
  const launch = { through, enterNetwork: [], shell: "/bin/sh", keys: [], variables: {} };
  // The apostrophe has to survive the quoting, and the second name must not act as shell code.
  const given = { LOADED: "it's code", "a b; exit": "1" };
  const job = { command: 'echo "inside: $LOADED"', args: [], shell: true, env: given, launch };
  const { command, args, env } = startOf(job, { PATH: "/usr/bin:/bin" });
  expect(execFileSync(command, args, { env, encoding: "utf8" })).toBe("outside: \ninside: it's code\n");
});
