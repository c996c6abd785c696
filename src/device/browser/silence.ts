/** Runs a download whose signal aborts once nothing has arrived for so many milliseconds. It may take its time. */
export async function untilSilent<T>(
  silence: number,
  download: (request: AbortController, onProgress: () => void) => Promise<T>,
): Promise<T> {
  const request = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const onProgress = () => {
    clearTimeout(timer);
    timer = setTimeout(() => request.abort(new Error('The download has stalled')), silence);
  };
  onProgress();
  try {
    return await download(request, onProgress);
  } finally {
    clearTimeout(timer);
  }
}
