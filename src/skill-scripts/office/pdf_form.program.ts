/*
 * Runs the filling of PDF forms as a program.
 */
import { runAsProgram } from "../base/index.ts";
import { fillPdfForm } from "./pdf/pdf-form.ts";

runAsProgram(fillPdfForm);
