/*
 * Hands the film command to the program runner as soon as it is loaded.
 */
import { runAsProgram } from "../base/index.ts";
import { generateFilm } from "./generate-film.ts";

runAsProgram(generateFilm);
