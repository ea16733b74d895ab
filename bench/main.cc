// How quick the parts are that a player would notice. Each file has one function, called here.
void json_benchmarks();

int main() { json_benchmarks(); }
