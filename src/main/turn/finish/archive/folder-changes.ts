import { tmpdir } from "node:os";
import type { ToolRecord, WorkspaceVersionBaseline } from "../../../../shared/records/index.ts";
import { withinTime } from "../../../../shared/time-limit/index.ts";
import { fieldsOf } from "../../../../shared/values/index.ts";
import { errorMessage, getLogger, isFolderOrInside } from "../../../base/index.ts";
import { followPrivatePlaces } from "../../../files/index.ts";
import { placesTakenAway } from "../../../runtime/index.ts";
import { changingCalls } from "../../../workspace/index.ts";
import { jobsFoundEnded, type TurnServices } from "../../model/index.ts";
import { workspaceFolderOf } from "./workspace-folder.ts";

/** The end waits so long for a large folder. What is found later still reaches the page. */
export const COMPARISON_WAIT_MS = 5000;

interface EndingTurn {
  readonly sessionId: string;
  readonly turnId: string | null;
  readonly tools: Iterable<ToolRecord>;
  /** Of conversations that are at work in the same folder. */
  readonly othersTools?: Iterable<ToolRecord>;
  /** Asked when the folder's version from before the turn is there. */
  readonly baseline: () => WorkspaceVersionBaseline | null;
  readonly isBrokenOff?: boolean;
  /** Whether it has ended already, so that nobody waits for it any more. */
  readonly hasEnded?: boolean;
}

/** Finds what the turn's calls have changed without telling. Takes no time where none could have. Never throws. */
export async function takeFolderChanges(services: TurnServices, turn: EndingTurn): Promise<void> {
  const { sessionId, turnId } = turn;
  const tools = [...turn.tools];
  const { baseline, isBrokenOff, othersTools = [] } = turn;
  const calls = changingCalls(tools, { isBrokenOff });
  const folder = workspaceFolderOf(services, sessionId);
  if (!turnId || !folder) return;
  // What the user has renamed of it meanwhile is still theirs.
  if (tools.length > 0) await withinTime(followPrivatePlaces(folder), COMPARISON_WAIT_MS, () => undefined);
  const taking = services.workspace.takeJobChanges(sessionId, turnId, jobsFoundEnded(tools));
  if (taking) await withinTime(taking, COMPARISON_WAIT_MS, () => undefined);
  const othersCalls = changingCalls(othersTools, { endOfRunning: Number.POSITIVE_INFINITY });
  let words = "";
  const names = (fileName: string) => {
    words ||= JSON.stringify(tools.map(({ input }) => input));
    return words.includes(JSON.stringify(fileName).slice(1, -1));
  };
  const takesFromOutside = () =>
    tools
      .flatMap(({ input }) => placesTakenAway(fieldsOf(input), folder))
      .some((place) => ![folder, tmpdir()].some((own) => isFolderOrInside(own, place)));
  const comparison = services.workspace
    .takeFolderChanges(sessionId, {
      ...{ turnId, baseline, isBrokenOff, calls, othersCalls },
      ...{ names, takesFromOutside },
    })
    .catch((error) =>
      getLogger("turn-archive").warn("changes of %s not compared: %s", folder, errorMessage(error)),
    );
  // Else only what the user has committed can be found.
  if (turn.hasEnded) await comparison;
  else if (calls.length > 0) await withinTime(comparison, COMPARISON_WAIT_MS, () => undefined);
}
