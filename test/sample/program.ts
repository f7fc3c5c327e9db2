import { join } from "node:path";
import { replaceFile } from "#disk";
import { StandInVendor } from "../stand-in-vendor.ts";
import { TestProgram, type TestProgramOptions } from "../start.ts";
import { sampleModel } from "./model.ts";

/** The program of a user who has settled in, not yet started, and the vendor that plays its model. */
export async function sampleProgram({ env, ...options }: TestProgramOptions = {}) {
  const vendor = await StandInVendor.start();
  vendor.otherwise = sampleModel;
  // A vendor's model, since those of an endpoint see no pictures.
  const program = new TestProgram(vendor, {
    ...options,
    hasModel: false,
    env: { DEEPSEEK_API_KEY: "sk-sample", ...env },
  });
  const write = (path: string, value: object) =>
    replaceFile(join(program.userData, path), JSON.stringify(value));
  write("harness/prefs.json", { defaultModel: "deepseek/deepseek-flash" });
  write("desktop.json", {
    onboardedAt: new Date().toISOString(),
    purpose: "personal",
    identity: { name: "Lin Xia", avatar: null },
  });
  return {
    vendor,
    program,
    async [Symbol.asyncDispose]() {
      await program.remove();
      await vendor.close();
    },
  };
}
