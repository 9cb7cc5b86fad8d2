import { runAsProgram } from "../base/index.ts";
import { signInOnPage } from "./login/sign-in-on-page.ts";

runAsProgram(signInOnPage);
