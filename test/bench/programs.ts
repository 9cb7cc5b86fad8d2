export { lacksPrograms } from "../../src/skill-scripts/base/testing/programs.ts";
