import { runAsProgram } from "../../base/index.ts";
import { childRunner } from "./orchestrate/child-runner.ts";
import { learnWebSystem } from "./orchestrate/learn-web-system.ts";

runAsProgram(learnWebSystem(childRunner));
