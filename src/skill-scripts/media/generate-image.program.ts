import { runAsProgram } from "../base/index.ts";
import { generateImage } from "./image/index.ts";

runAsProgram(generateImage);
