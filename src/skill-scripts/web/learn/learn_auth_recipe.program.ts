import { runAsProgram } from "../../base/index.ts";
import { writeAuthRecipe } from "./recipe/auth-recipe.ts";

runAsProgram(writeAuthRecipe);
