/** A file is refused for a reason that the user reads as it stands, in the language of the moment. */
export class UploadRefusal extends Error {
  override name = "UploadRefusal";
}
