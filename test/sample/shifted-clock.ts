// Loaded before the program: its clock runs behind by the milliseconds that the file `STAND_IN_CLOCK`
// holds at the moment, so that three years pass in seconds.
import { readFileSync } from "node:fs";

const file = process.env["STAND_IN_CLOCK"]!;
const realNow = Date.now;
const now = () => realNow() - Number(readFileSync(file, "utf8"));

globalThis.Date = new Proxy(Date, {
  construct: (RealDate, args) =>
    Reflect.construct(RealDate, args.length > 0 ? args : [now()]) as Date,
  get: (RealDate, name) => (name === "now" ? now : Reflect.get(RealDate, name)),
});
