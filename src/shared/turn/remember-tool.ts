/** The tool by which the agent suggests a rule to remember. The user is asked when its turn has ended. */
export const REMEMBER_TOOL = "tovix_remember";
