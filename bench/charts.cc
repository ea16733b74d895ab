/*
 * Saves twelve charts to a cache, then times reading one of them and saving a thirteenth.
 */
#include "charts/cache.h"
#include "measure.h"
#include "net/endpoints.h"
#include "support/chart.h"
#include "support/folder.h"

// A file that is as full of charts as it may be.
void chart_benchmarks() {
    TemporaryFolder folder;
    charts::Cache cache(folder.path, std::make_shared<const net::Endpoints>());
    for (int number = 1; number <= 12; ++number) cache.save(support::chart(number, 450)).value();
    // Taken before the thirteenth chart goes in, so both figures rest on the size with twelve.
    const auto size = std::filesystem::file_size(folder / "public-charts-v1.json");
    measure("Charts: one out of a full file", size, [&] { cache.chart({"interest", "7d", {}}).value(); });
    measure("Charts: another one for a full file", size, [&] { cache.save(support::chart(13, 450)).value(); });
}
