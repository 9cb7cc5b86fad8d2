import { rmSync, writeFileSync } from "node:fs";
import path from "node:path";

/** The machine's git, which can be made to wait: a save or a restore then lasts as long as the test wants. */
export interface SlowGit {
  /** Makes an application use it. */
  readonly env: { readonly TOVIX_GIT_PATH: string };
  hold(): void;
  release(): void;
}

export function createSlowGit(folder: string): SlowGit {
  const program = path.join(folder, "slow-git");
  const mark = `${program}.held`;
  const script = '#!/bin/sh\nwhile [ -e "$0.held" ]; do sleep 0.05; done\nexec git "$@"\n';
  writeFileSync(program, script, { mode: 0o755 });
  return {
    env: { TOVIX_GIT_PATH: program },
    hold: () => writeFileSync(mark, ""),
    release: () => rmSync(mark, { force: true }),
  };
}
