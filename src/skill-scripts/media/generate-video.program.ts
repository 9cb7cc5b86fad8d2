import { runAsProgram } from "../base/index.ts";
import { generateVideo } from "./video/index.ts";

runAsProgram(generateVideo);
