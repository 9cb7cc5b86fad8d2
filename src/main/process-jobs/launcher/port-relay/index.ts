/*
 * Runs inside the network of the confined commands. Each connection to its socket names a host and a port in the first
 * line, and is then connected to the server that listens there.
 */

import { connect, createServer } from "node:net";

const [socketPath] = process.argv.slice(2);

// The launcher holds the other end for as long as it lives.
process.stdin.on("close", () => process.exit()).resume();

createServer((outside) => {
  outside.on("error", () => outside.destroy());
  outside.once("data", (first) => {
    const end = first.indexOf("\n");
    const [host = "", port] = first.subarray(0, end).toString().split(" ");
    outside.pause();
    outside.unshift(first.subarray(end + 1));
    const server = connect({ host, port: Number(port) });
    server.on("error", () => outside.destroy());
    outside.on("close", () => server.destroy());
    outside.pipe(server).pipe(outside);
  });
}).listen(socketPath);
