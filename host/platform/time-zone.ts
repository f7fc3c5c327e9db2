/**
 * Takes over the time zone that the window's browser has found. Node asks the system only once, but the user may
 * travel while the program runs.
 */
export function followTimeZone(zone: string): void {
  if (process.env["TZ"]) return; // The user's own choice.
  // On Windows Node goes by the name that it was given last; elsewhere it asks the system again once there is none.
  // Programs that are started later find the zone themselves, and those of Windows couldn't read this name.
  process.env["TZ"] = zone;
  delete process.env["TZ"];
}
