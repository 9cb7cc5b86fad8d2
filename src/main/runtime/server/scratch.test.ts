/*
 * Measures the event-loop time spent on receiving 20,000 engine events, once through the SDK
 * client and once through a small reader of the raw stream. A worker thread serves the events over
 * HTTP, so the cost of producing them stays out of the figure. EventStream takes them from either
 * source and hands them to an EventDelivery with twenty listeners. The figures are only printed;
 * no speed is asserted.
 */
import { get } from "node:http";
import { once } from "node:events";
import { test } from "vitest";
import { connectEngine, engineEvents } from "./engine-client.ts";
import { EventDelivery } from "./event-delivery.ts";
import { EventStream } from "./event-stream.ts";
async function* direct(url: string) {
  const request = get(url + "/global/event", { headers: { authorization: "Basic x" } });
  const [response] = await once(request, "response");
  response.setEncoding("utf8");
  // A chunk may end in the middle of an event. What follows the last blank line is kept and put
  // before the next chunk.
  let rest = "";
  for await (const text of response) {
    const frames = (rest + text).split("\n\n");
    rest = frames.pop() ?? "";
    for (const frame of frames) if (frame.startsWith("data: ")) yield JSON.parse(frame.slice(6));
  }
}
test("speed", async () => {
  const N = 20000;
  const { Worker } = await import("node:worker_threads");
  for (const mode of ["sdk", "direct", "sdk", "direct"]) {
  const w = new Worker(`const {createServer}=require("node:http");const {parentPort}=require("node:worker_threads");
  const s=createServer((q,r)=>{q.socket.setNoDelay(true);r.writeHead(200,{"content-type":"text/event-stream"});let i=0;
  const go=()=>{for(let k=0;k<4&&i<${N};k++,i++)r.write("data: "+JSON.stringify({directory:"/w/"+(i%20),project:"global",payload:{id:"evt_"+i,type:"message.part.delta",properties:{sessionID:"ses_"+(i%20),messageID:"msg_"+(i%20),partID:"prt_"+(i%20),field:"text",delta:"word "}}})+"\\n\\n"); if(i<${N})setImmediate(go); else r.write("data: {\\"payload\\":{\\"type\\":\\"end\\"}}\\n\\n")};go();});
  s.listen(0,()=>parentPort.postMessage(s.address().port));`, { eval: true });
  const port = await new Promise<number>((r) => w.once("message", r));
  const d = new EventDelivery();
  const u0 = performance.eventLoopUtilization(); const t0 = performance.now();
  await new Promise<void>((done) => {
    // Just the last listener ends the measurement, on the closing event that the worker sends
    // after all others.
    for (let i = 0; i < 20; i++) d.onEvent((_, e) => { if (i === 19 && e.type === "end") done(); });
    const url = `http://127.0.0.1:${port}`;
    new EventStream(() => mode === "sdk" ? engineEvents(connectEngine({ baseUrl: url, password: "x" })) : direct(url), (f) => d.receive(f));
  });
  const u = performance.eventLoopUtilization(u0);
  // The active time is in milliseconds: 400 for the 20,000 events would print 20.00.
  console.log(mode, "active ms per 1000 events", (u.active / N * 1000).toFixed(2), "total", (performance.now() - t0).toFixed(0));
  await w.terminate();
  }
});
