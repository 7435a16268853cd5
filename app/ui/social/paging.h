#pragma once
#include "app/paged.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"

namespace app {

// Below the rows: "Load More", or why the last request has failed.
template <class T>
View PagingFooter(Paged<T>& list) {
  const bool isAsking = list.isRefreshing || list.isLoadingMore;
  if (*list.error && !isAsking) return LoadFailure(readable(**list.error), [&list] { list.refresh(); });
  return If(list.hasMore.get(),
            [&] { return Button("Load More", [&list] { list.more(); }).disabled(list.isLoadingMore); });
}

}  // namespace app
