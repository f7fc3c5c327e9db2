import {
  commitUpload,
  errorText,
  queryClient,
  queryKeys,
  trackIngestJob,
  uploadFiles,
} from "#window/lib";

export interface Refusal {
  name: string;
  reason: string;
}

/** Makes records of files and has them read; tells which files were refused, and why. */
export async function addFiles(files: readonly File[]): Promise<Refusal[]> {
  try {
    const upload = await uploadFiles(files);
    const { jobId } = await commitUpload(upload.uploadId);
    void trackIngestJob(queryClient, jobId);
    void queryClient.invalidateQueries({ queryKey: queryKeys.sourcesRoot() });
    return upload.rejected.map(({ filename, reason }) => ({ name: filename, reason }));
  } catch (error) {
    return files.map(({ name }) => ({ name, reason: errorText(error) }));
  }
}
