import type { DesktopShell, ShellWindow } from "../../shell/index.ts";
import type { LifeCycle } from "./life-cycle.ts";

/** What every wiring file gets. Beside it, each names the areas that it needs. */
export interface Application {
  readonly shell: DesktopShell;
  readonly lifeCycle: LifeCycle;
  /** Null until the window has opened, and on macOS after it was closed. */
  getWindow(): ShellWindow | null;
  /** Started for the headless runner, and nobody has asked for the window since. */
  isWindowless(): boolean;
  /** Stops all areas in order and ends the process. */
  quit(): void;
}

/** The areas that stand so far. A wiring file that names one which comes after it does not compile. */
export class Wiring<Built extends Application> {
  readonly built: Built;

  constructor(built: Built) {
    this.built = built;
  }

  /** Adds what the wiring file answers, for those after it to name. */
  add<Added extends object>(wire: (built: Built) => Added): Wiring<Built & Added>;
  add(wire: (built: Built) => void): Wiring<Built>;
  add(wire: (built: Built) => unknown): Wiring<Built> {
    return new Wiring(Object.assign({ ...this.built }, wire(this.built)));
  }
}
