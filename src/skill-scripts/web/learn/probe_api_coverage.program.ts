import { runAsProgram } from "../../base/index.ts";
import { probeCoverage } from "./probe/probe-api-coverage.ts";

runAsProgram(probeCoverage);
