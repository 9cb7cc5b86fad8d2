import { connectShell } from "../page/index.ts";

/** The tests speak to the page's half of the shell through the window. */
Object.assign(window, { shell: connectShell() });
