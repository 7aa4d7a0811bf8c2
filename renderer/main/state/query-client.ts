import { QueryClient } from "@tanstack/react-query";

/** What the controller answered, for as long as it can be taken for fresh. */
export const queryClient = new QueryClient({
  defaultOptions: {
    queries: {
      staleTime: 5_000,
      refetchOnWindowFocus: false,
      refetchOnReconnect: false,
      // The controller is on this computer: it answers without a network, and a second try brings
      // the same answer.
      networkMode: "always",
      retry: false,
    },
  },
});
